/** What is logged about a tapped element. */
export interface ElementDescription {
  tagName: string;
  /** The element's `data-log-message`, if it has one. */
  logMessage?: string;
  /** The last part of the element's place in the source code. */
  inspPath?: string;
  id?: string;
  title?: string;
  innerText?: string;
  src?: string;
  svgName?: string;
  /** "true" or "false": the state before the tap. */
  switchStatusBefore?: string;
}

const MAX_TEXT = 50;

const shorten = (text: string | undefined) =>
  text && text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}...` : text || undefined;

const closestSwitch = (element: Element) =>
  [element, element.parentElement].find((it) => it?.getAttribute('role') === 'switch');

/** What only images, icons and switches have. */
function describeKind(element: Element): Partial<ElementDescription> {
  if (element instanceof HTMLImageElement) return { src: element.src };
  const iconClass = element.closest('svg')?.classList[0];
  if (iconClass) return { svgName: `${iconClass}.svg` };
  const toggle = closestSwitch(element);
  if (!toggle) return {};
  return {
    switchStatusBefore: toggle.getAttribute('aria-checked') ?? undefined,
    ...(toggle.id && { id: toggle.id }),
  };
}

export function describeElement(element: Element): ElementDescription {
  // biome-ignore lint/performance/useDomNodeTextContent: only what the user can see was tapped
  const { dataset, id, title, innerText } = element as HTMLElement;
  return {
    tagName: element.tagName.toLowerCase(),
    logMessage: dataset.logMessage,
    inspPath: dataset.inspPath?.split('/').at(-1),
    id: id || undefined,
    title: shorten(title),
    innerText: shorten(innerText),
    ...describeKind(element),
  };
}
