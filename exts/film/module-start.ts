/** The version of the canvas library that the film printers' modules are made for. */
export const CANVAS_LIBRARY_VERSION = '2.14.2';

/** How a design lies on the picture of a garment. */
export const mockupPreviewConfig = {
  defaultModelPxToMm: 0.5,
  offsetY: 76,
  offsetBottom: 76,
  displacementStrength: 7,
  isMultiplyBlendMode: true,
  autoFitDesign: false,
  autoFitDesignRatio: 1,
  displacementGaussianBlurEnabled: true,
  displacementGaussianBlurSize: 11,
  displacementGaussianBlurSigma: 20,
  modelMaskAlphaThreshold: 0.1,
  linearBurnRatio: 0.75,
};

function isMockupDebugged(): boolean {
  const { debugMockup } = globalThis as { debugMockup?: unknown };
  if (debugMockup !== undefined) return Boolean(debugMockup);
  return globalThis.localStorage?.getItem('debugMockup') === 'true';
}

/** Not all web views have it. */
const { requestIdleCallback: whenIdle = (run: () => void) => setTimeout(run) } = globalThis;

function createCanvasBanner() {
  let isPrinted = false;
  return (version: string): void => {
    if (isPrinted) return;
    isPrinted = true;
    console.log(`%c【k-canvas-core】 - ✰ ${version} ✰ `, 'color: green; padding:5px 0;');
  };
}

async function startColours(): Promise<void> {
  const { ColorConverter } = await import('./colour/color-converter');
  const converter = ColorConverter.getInstance();
  if (!converter.initialized) await converter.initialize();
}

/** What the module of a film printer does when it loads. */
export function startFilmModule() {
  // The colour engine and its profiles are large, so the connection comes first. A failure is logged there.
  whenIdle(() => void startColours().catch(() => undefined));
  if (isMockupDebugged()) {
    console.log('%c[ Mockup ] debug mode enabled', 'color: white; background: blue; font-size: 24px');
    Object.assign(globalThis, { MOCKUP_PREVIEW_CONFIG: mockupPreviewConfig });
  }
  const printCanvasBanner = createCanvasBanner();
  printCanvasBanner(CANVAS_LIBRARY_VERSION);
  return { printCanvasBanner };
}
