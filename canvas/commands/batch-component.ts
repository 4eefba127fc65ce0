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

/** The props of all components in the template, however deep. Later ones win. */
function collectProps(template: readonly DisplayPatch[]): ComponentProps {
  const components = template.filter(({ type }) => type === DisplayType.COMPONENT) as ComponentPatch[];
  return Object.assign(
    {},
    ...components.flatMap(({ props, template: inner = [] }) => [props ?? {}, collectProps(inner)]),
  );
}

/**
 * Turns the selection into one component, which takes the last display's place. The component's editor records the change.
 */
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
    // Without ids of their own, all parts would share their settings: a plate that is to be cut, and the name engraved on
    // it.
    processId: record.processId || services.newId(),
  }));
  // Parts of components in the selection keep their settings, too.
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
    // If the component could not be made, the selection stays.
    if (made.length > 0) removeDisplays(context, sources, {});
  });
}
