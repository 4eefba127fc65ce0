import { pickFields } from '@/common/plain-data';
import type {
  ComponentOperation,
  ComponentPatch,
  ComponentProps,
  TemplateItem,
} from '../components/component-record';
import type { CanvasContext } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import { removeDisplays } from '../core/remove-displays';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { importRecords } from './paste';

/** Of all components in the template, however deep; later ones win. */
function collectProps(template: readonly DisplayPatch[]): ComponentProps {
  const components = template.filter(({ type }) => type === DisplayType.COMPONENT) as ComponentPatch[];
  return Object.assign(
    {},
    ...components.flatMap(({ props, template: inner = [] }) => [props ?? {}, collectProps(inner)]),
  );
}

/** Makes one component of the selection; its place is that of the last display. Its editor records the result. */
export function wrapInComponent(
  context: CanvasContext,
  { props, operations }: { props: ComponentProps; operations: ComponentOperation[] },
): void {
  const { changes, scene, selection, services } = context;
  const sources = selection.displays.filter(({ isPart }) => !isPart);
  const records = sources.map((display) => scene.record(display, { texture: true }));
  const last = records.at(-1);
  if (!last) return;
  const { x, y, offsetX, offsetY } = last;
  // A component draws its parts in the order of its template.
  const template: TemplateItem[] = [...records].sort(byOrder).map((record) => ({
    ...record,
    x: record.x - x,
    y: record.y - y,
    offsetX: record.offsetX - offsetX,
    offsetY: record.offsetY - offsetY,
    // Else all copies would share one: a plate that is to be cut, and the name engraved on it.
    processId: record.processId || services.newId(),
  }));
  // Parts of components among them keep theirs, too.
  const displayProcessConfigMap = Object.assign(
    Object.fromEntries(template.map(({ processId }) => [processId, {}])),
    ...template.map((item) => (item as ComponentPatch).effectData?.displayProcessConfigMap),
  );
  const component = {
    type: DisplayType.COMPONENT,
    meta: {},
    variable: {},
    resultJSON: [],
    props: { ...props, ...collectProps(template) },
    operations,
    template,
    effectData: { displayProcessConfigMap },
    x: offsetX,
    y: offsetY,
    offsetX,
    offsetY,
    ...pickFields(template.at(-1)!, ['zOrder', 'layerTag', 'layerColor']),
  };
  changes.run({ needRecord: false }, () => {
    const made = importRecords(context, [component], { ignoreUpdateZOrder: true, needRecord: false });
    // What could not be wrapped stays as it is.
    if (made.length > 0) removeDisplays(context, sources, {});
  });
}
