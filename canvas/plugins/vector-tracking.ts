import type { CanvasOptions } from '../core/canvas-options';

type Data = Record<string, unknown>;

/** The host's callback for each event, and its arguments. */
const CALLBACKS: Record<string, { name: string; args?(data: Data): unknown[] }> = {
  anchorTypeChanged: { name: 'onAnchorTypeChange', args: ({ type }) => [type] },
  addNode: { name: 'onAnchorAdd' },
  fusionNode: { name: 'onFusionNode' },
  exitVectorDraw: { name: 'onExitVectorDraw' },
  parseNode: { name: 'parseNode', args: (data) => [data] },
  doubleClickEnd: { name: 'onDoubleEndEdit' },
};

/** Reports the user's actions in the vector editor to the host. */
export function trackVectorEditor(
  { vectorEditorConfig }: CanvasOptions,
  eventName: string,
  data: Data,
): void {
  const row = Object.hasOwn(CALLBACKS, eventName) ? CALLBACKS[eventName] : undefined;
  const lifeCycle = vectorEditorConfig?.lifeCycleConfig;
  const callback = row && lifeCycle?.[row.name];
  if (typeof callback === 'function') callback.call(lifeCycle, ...(row!.args?.(data) ?? []));
}
