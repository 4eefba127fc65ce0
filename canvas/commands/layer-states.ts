import { createTaggedLogger } from '@/common/log';
import type { CanvasContext, Change } from '../core/canvas-context';
import { createGroupEntry, type GroupEntry } from '../core/tables';
import type { KComponent } from '../displays/component/component-display';
import type { ComponentPart } from '../displays/component/component-leaves';
import type { Display } from '../displays/display';

const log = createTaggedLogger('[canvas]');

/**
 * Whether a display is visible or locked depends on its own switch, its group's and its layer's. The first two are switched
 * here; `scene.refreshAttributes` combines all three.
 */
interface LayerState {
  own: 'visibleState' | 'lockState';
  isOnGroup(entry: GroupEntry): boolean;
  onGroup(value: boolean): Partial<GroupEntry>;
  /** Without a value, the displays keep their own switch and only follow their group's. */
  refresh(value?: boolean): Parameters<CanvasContext['scene']['refreshAttributes']>[1];
}

const STATES = {
  visible: {
    own: 'visibleState',
    isOnGroup: ({ visible }) => visible,
    onGroup: (visible) => ({ visible }),
    refresh: (value) => ({ visible: { value } }),
  },
  locked: {
    own: 'lockState',
    isOnGroup: ({ enableTransform }) => !enableTransform,
    onGroup: (isLocked) => ({ enableTransform: !isLocked }),
    refresh: (value) => ({ lock: { value } }),
  },
} satisfies Record<string, LayerState>;

export const membersOf = ({ scene }: CanvasContext, ...tags: string[]): Display[] => {
  const groups = new Set(tags);
  return scene.query().filter(({ groupTag }) => groups.has(groupTag));
};

/** Tells only the plugins. The host is told of the change as a whole. */
export function notifyVisible({ plugins }: CanvasContext, displays: readonly Display[], isVisible = true) {
  const displayInfo = displays.map(({ id }) => ({ id, attr: { visibleState: isVisible } }));
  plugins.notify({ eventName: 'DISPLAY_ATTR_CHANGED', data: { displayInfo } });
}

/** Sets the given attributes of a group, as far as groups have them. Its members follow. */
export function setGroupAttributes(context: CanvasContext, tag: string, attributes: Partial<GroupEntry>) {
  const { scene } = context;
  const entry = scene.groupMap[tag] ?? createGroupEntry(tag);
  const known: Partial<GroupEntry> = {};
  for (const [name, value] of Object.entries(attributes)) {
    if (value === undefined) log.warn(`GroupMap '${tag}' setValue: '${name}' parameter is undefined.`);
    else if (Object.hasOwn(entry, name)) Object.assign(known, { [name]: value });
  }
  scene.setGroup(tag, known);
  const visible = 'visible' in attributes ? {} : undefined;
  const lock = 'enableTransform' in attributes ? {} : undefined;
  if (visible || lock) scene.refreshAttributes(membersOf(context, tag), { visible, lock });
  if (lock) refreshLockStyle(context);
}

export function editGroup(context: CanvasContext, tag: string, attributes: Partial<GroupEntry>): void {
  const displays = membersOf(context, tag);
  const notify = () => {
    if ('visible' in attributes) notifyVisible(context, displays, attributes.visible);
  };
  notify();
  const change: Change = { type: 'update', displays, attributes: 'groupMapAttributes' };
  context.changes.run({ ...change, commit: { changedAttr: 'group' } }, () =>
    setGroupAttributes(context, tag, attributes),
  );
  notify();
}

/**
 * Switches all on if one of them is off, else all off. For groups that are selected as a whole the group's switch is used,
 * and the members keep their own. `isById` switches the displays themselves.
 */
export function toggleState(
  context: CanvasContext,
  name: keyof typeof STATES,
  displays: readonly Display[] = context.selection.displays,
  isById = false,
): boolean {
  const { changes, scene, selection } = context;
  const state: LayerState = STATES[name];
  const tags = isById ? [] : selection.groupTags;
  const single = displays.filter(({ groupTag }) => !tags.includes(groupTag));
  const isOff = (tag: string) => !state.isOnGroup(scene.groupMap[tag] ?? createGroupEntry(tag));
  const value = single.some((display) => !display[state.own]) || tags.some(isOff);

  const members = membersOf(context, ...tags);
  const changed = [...new Set([...displays, ...members])];
  const type = name === 'visible' ? 'update' : undefined;
  changes.run({ type, displays: changed, attributes: state.own }, () => {
    for (const tag of tags) scene.setGroup(tag, state.onGroup(value));
    scene.refreshAttributes(members, state.refresh());
    scene.refreshAttributes(single, state.refresh(value));
    if (name === 'visible') {
      keepHiddenParts(single);
      notifyVisible(context, displays, value);
    } else refreshLockStyle(context);
  });
  return value;
}

/**
 * Notes in the component which parts are hidden. It replaces its parts whenever a prop changes, and hidden ones would show
 * up again and go into the job.
 */
function keepHiddenParts(displays: readonly ComponentPart[]): void {
  for (const { rootComponentId, processId, visibleState, getRoot } of displays) {
    const root = rootComponentId ? (getRoot?.() as KComponent | undefined) : undefined;
    // The switch of a group or layer hides the component as a whole.
    root?.setComponentProcessConfig(processId, { visible: visibleState, visibleState });
    root?.addHitArea();
  }
}

/** Makes every display, group and layer visible. */
export function showInvisible({ changes, scene }: CanvasContext): void {
  const displays = scene.query();
  changes.run({ type: 'update', displays, attributes: 'visibleState' }, () => {
    for (const tag of Object.keys(scene.groupMap)) scene.setGroup(tag, { visible: true });
    scene.layerMap = Object.fromEntries(
      Object.entries(scene.layerMap).map(([tag, layer]) => [tag, { ...layer, visible: true }]),
    );
    scene.refreshAttributes(displays, { visible: { value: true } });
  });
}

/** Whether any of the displays can be moved. For a group that is selected as a whole, the group's lock decides. */
export function isEnableTransform(
  { scene, selection }: CanvasContext,
  displays: readonly Display[] = selection.displays,
): boolean {
  if (displays.length === 0) return true;
  const movable = new Set(selection.groupTags.filter((tag) => scene.groupMap[tag]?.enableTransform));
  return displays.some(({ enableTransform, groupTag }) => enableTransform || movable.has(groupTag));
}

/** Shows by the handles whether the selection can be moved. */
export function refreshLockStyle(context: CanvasContext): void {
  const { transformer } = context.selection;
  transformer.changeMode(isEnableTransform(context) ? transformer.options.defaultHandleMode : 'lock');
}
