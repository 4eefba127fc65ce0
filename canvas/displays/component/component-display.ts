import type { Container, DestroyOptions } from 'pixi.js';
import { copyData } from '@/common/plain-data';
import { mergeRecords } from '@/common/records';
import type {
  ComponentContent,
  ComponentOperation,
  ComponentPatch,
  ComponentProps,
  ComponentRecord,
  TemplateItem,
} from '../../components/component-record';
import { processDisplayReferences } from '../../components/display-references';
import { coerceParamsByPropTypes, substituteProps } from '../../components/placeholders';
import { findTemplateItemInArray } from '../../components/template-items';
import type { Size } from '../../geometry/types';
import { isPathKitReady, loadPathGeometryKit, whenPathKitStarts } from '../../kit/path-kit';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { DisplayType, type ViewType } from '../../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../../vocab/events';
import { type Display, settled } from '../display';
import { registerDisplay } from '../factory';
import { globalManager } from '../global-manager';
import { ComponentBuilder } from './component-builder';
import { type ComponentProblem, runChain } from './component-chain';
import { applyChanges, inheritProcessIds, keepStrokes } from './component-leaves';
import { trace } from './component-log';
import { ComposedDisplay } from './composed-display';
import { makeDisplay } from './frame';
import type { OperationContext } from './operation';
import { isOperationKey, runOperation } from './operation-table';

const CONTENT_KEYS = ['template', 'operations', 'propsFolders', 'meta', 'variable', 'effectData'] as const;

/** Damaged records have null for missing fields. */
const isGiven = (value: unknown) => value !== undefined && value !== null;

const NO_SIZE: Size = { width: 0, height: 0 };

interface OperationCall {
  key: string;
  params?: Record<string, unknown>;
  input: Display[] | string;
}

function displaysOf(input: Display[] | string): Display[] {
  if (typeof input !== 'string') return input;
  return input ? makeDisplay(DisplayType.PATH, { dPath: input }) : [];
}

/**
 * A display whose content is computed: the template is filled in from named props, then goes through a chain of operations.
 * The content is built when the component enters a canvas, and again whenever a prop changes.
 */
export class KComponent extends ComposedDisplay {
  override type: string = DisplayType.COMPONENT;
  override enableFill = globalManager.enableFill;
  /** The record from which the content is built. */
  readonly originData: ComponentContent = {
    props: {},
    template: [],
    operations: [],
    meta: {},
    variable: {},
    propsFolders: [],
    effectData: {},
    childrenJSON: [],
  };
  state: 'pending' | 'done' = 'pending';
  /** Why the component doesn't look as it should. Empty if its content was loaded as it had been saved. */
  problems: ComponentProblem[] = [];
  /** Gives new ids to the parts when the content is next built. */
  updateChildrenID: boolean;
  /** For a copy: the process id of the original, from which the parts take over their settings. */
  partsSourceId?: string;
  getDisplayRenderData?: unknown;
  readonly _triggetRefresh: readonly string[] = ['template', 'props', 'operations'];

  /** The component's size without its scale. */
  private size?: Size;
  private areChildrenNew = false;
  private isLate = false;
  private stopWaiting?: () => void;
  private readonly builder = new ComponentBuilder(this, () => this.completeLater());

  constructor(record: ComponentPatch = {}, { updateChildrenID = false } = {}) {
    super();
    this.eventMode = 'static';
    this.interactiveChildren = false;
    this.updateChildrenID = updateChildrenID;
    this.parseJSON(record);
    this.tempId = this.id;
    this.type = DisplayType.COMPONENT;
  }

  get props(): ComponentProps {
    return this.originData.props;
  }

  get template(): TemplateItem[] {
    return this.originData.template;
  }

  get operations(): ComponentOperation[] {
    return this.originData.operations;
  }

  get propsFolders(): unknown[] {
    return this.originData.propsFolders;
  }

  get variable(): Record<string, unknown> {
    return this.originData.variable;
  }

  // Records.

  override parseJSON(record: ComponentPatch): void {
    super.parseJSON(record);
    const { viewType, isFill, enableFill, width, height, scale, childrenJSON } = record as ComponentPatch & {
      [field in 'isFill' | 'enableFill']?: boolean;
    } & { viewType?: ViewType };
    if (viewType) this.config = { ...this.config, viewType };
    this.isFill = isFill ?? this.isFill;
    this.enableFill = enableFill ?? this.enableFill;
    if (width && height) {
      const { x, y } = scale ?? this.scale;
      this.size = { width: Number(width) / Math.abs(x), height: Number(height) / Math.abs(y) };
    }
    const isRefresh = this._triggetRefresh.some((key) => isGiven(record[key]));
    const isForced = isRefresh && !childrenJSON?.length;
    this.takeContent(record, isForced);
    if (!this.getRelativeContainer) return;
    const updateChildrenID = isForced || this.updateChildrenID;
    if (isRefresh) this.parseChildren({ forceUpdateChildren: isForced, updateChildrenID });
    this.shareLook();
    this.emit(DrawEvent.CONTENT_UPDATED, record, { updateChildrenID });
    this.updateChildrenID = false;
  }

  /** The props of a whole record replace the present ones, those of a patch are merged into them. */
  private takeContent(record: ComponentPatch, isForced: boolean): void {
    const content = this.originData as unknown as Record<string, unknown>;
    const { props, childrenJSON } = record;
    if (props) {
      const merged = childrenJSON ? copyData(props) : (mergeRecords(this.props, props) as ComponentProps);
      const entries = Object.entries(merged).filter(([, prop]) => prop !== null);
      this.originData.props = Object.fromEntries(entries);
    }
    for (const key of CONTENT_KEYS) if (isGiven(record[key])) content[key] = copyData(record[key]);
    if (isForced) this.clearChildrenJSON();
    else if (childrenJSON?.length) this.originData.childrenJSON = childrenJSON;
  }

  override toJSON(relativeContainer: Container, options: { texture?: boolean } = {}): ComponentRecord {
    return {
      ...this.ownRecord(relativeContainer),
      flattenDisplayJSON: this.flattenToJSON(relativeContainer, options),
    };
  }

  /** For saving. The leaves are left out, as they can be computed from the rest. */
  toPersistentJSON(relativeContainer: Container): ComponentRecord {
    return this.ownRecord(relativeContainer);
  }

  private ownRecord(relativeContainer: Container): ComponentRecord {
    const record = super.toJSON(relativeContainer);
    const { childrenJSON, ...content } = this.originData;
    const isBuilt = this.resultDisplay.length > 0;
    const { width, height } = isBuilt ? this.getLocalBounds() : (this.size ?? NO_SIZE);
    return {
      ...record,
      ...copyData(content),
      type: DisplayType.COMPONENT,
      width: settled(record.scale.x * width),
      height: settled(record.scale.y * height),
      isFill: this.isFill,
      enableFill: this.enableFill,
      // If a font or a picture is still missing, the content isn't saved, so that it is computed again after loading.
      childrenJSON: isBuilt ? (this.missing.length > 0 ? [] : this.getChildrenJSON()) : childrenJSON,
    };
  }

  getChildrenJSON(): DisplayJSON[] {
    if (!this.areChildrenNew) return this.originData.childrenJSON;
    this.originData.childrenJSON = this.resultDisplay.map((child) => {
      if (!(child instanceof KComponent)) {
        return (child as unknown as Pick<KComponent, 'toJSON'>).toJSON(this, { texture: true });
      }
      const { template: _template, ...record } = child.ownRecord(this);
      return record as unknown as DisplayJSON;
    });
    this.areChildrenNew = false;
    return this.originData.childrenJSON;
  }

  hasChildrenJSON(): boolean {
    return this.originData.childrenJSON.length > 0;
  }

  clearChildrenJSON(): void {
    this.originData.childrenJSON = [];
  }

  updateChildrenJSON(): void {
    this.areChildrenNew = true;
    this.getChildrenJSON();
  }

  private readonly noteChange = (): void => {
    this.areChildrenNew = true;
    // The component around this one has to renew its record, too.
    if (!this.rootNode) this.emit(DisplayEvent.ATTRS_CHANGED, 'children');
  };

  // The content.

  /** Builds the content from the template, or from the saved result of the last run. */
  parseChildren({ forceUpdateChildren = true, updateChildrenID = false } = {}): void {
    const { childrenJSON } = this.originData;
    const hasSteps = forceUpdateChildren && this.operations.length > 0;
    this.builder.startRun({ hasSteps, isSaved: !forceUpdateChildren });
    this.problems = [];
    const source = forceUpdateChildren ? this.parseTemplate(this.template) : childrenJSON;
    const built = this.builder.build(source, forceUpdateChildren || updateChildrenID);
    if (hasSteps) this.processAndExecuteOperations(this.operations, built);
    else this.renderResultDisplay(built);
    for (const reason of this.missing) this.problems.push({ reason });
    this.addHitArea();
  }

  /** What the component still waits for. It is rebuilt when that arrives. */
  get missing(): string[] {
    return [...this.builder.missing, ...(this.stopWaiting ? ['The path kit is not there'] : [])];
  }

  /**
   * Whether a font or picture is missing that the steps need. A text that waits for its font may be missing from their
   * result, so looking at the result wouldn't reveal it. Without steps each part tells this itself, and only visible parts
   * count.
   */
  get isIncomplete(): boolean {
    const isInside = this.resultDisplay.some((part) => part instanceof KComponent && part.isIncomplete);
    return isInside || (this.builder.hasSteps && this.missing.length > 0);
  }

  /** For a component inside of another one: uses the pictures that the outer one has loaded. */
  sharePictures(sources: ComponentBuilder['sources']): void {
    this.builder.sources = sources;
  }

  /** Resolves when the component is complete, or can't be completed now. */
  async complete(): Promise<void> {
    await Promise.all([loadPathGeometryKit(), this.builder.askForMissing()]);
  }

  parseTemplate(template: TemplateItem[]): TemplateItem[] {
    return substituteProps(template, this.props);
  }

  parseOperations(operations: ComponentOperation[], displays: readonly Display[]): ComponentOperation[] {
    return substituteProps(operations, this.props).map(({ key, params }) => {
      if (!params) return { key };
      const typed = coerceParamsByPropTypes(params, this.props);
      return { key, params: processDisplayReferences(typed, displays) };
    });
  }

  processAndExecuteOperations(operations: ComponentOperation[], displays: Display[]): void {
    this.state = 'pending';
    const steps = this.parseOperations(operations, displays);
    const {
      displays: result,
      made,
      problems,
    } = runChain(steps, displays, ({ key, params }, input) => this.opera({ key, params, input }));
    this.problems.push(...problems);
    this.builder.watch(made);
    this.renderResultDisplay(result);
    this.builder.dropUnused([...displays, ...made], new Set(result));
    this.state = 'done';
    if (!isPathKitReady()) this.stopWaiting ??= whenPathKitStarts(() => this.completeLater());
  }

  /** Runs one operation of the table on displays or a path text. An unknown key returns nothing. */
  opera({ key, params = {}, input }: OperationCall): Display[] {
    trace('[kComponentOpera]', key, params, input);
    if (isOperationKey(key)) return runOperation(key, displaysOf(input), params, this.operationContext);
    this.problems.push({ key, reason: `There is no operation "${key}"` });
    return [];
  }

  private get operationContext(): OperationContext {
    return {
      size: this.size,
      build: (records) => this.createDisplayFromJSON(records),
      run: (key, input, params) => this.opera({ key, params, input }),
    };
  }

  createDisplayFromJSON(records: TemplateItem[], { createNewID = true } = {}): Display[] {
    return this.builder.build(records, createNewID);
  }

  renderResultDisplay(displays: readonly Display[]): void {
    const shown = new Set(displays);
    const old = this.resultDisplay;
    for (const child of old) child.off(DisplayEvent.ATTRS_CHANGED, this.noteChange);
    this.removeChildren();
    this.builder.dropUnused(old, shown);
    this.resultDisplay = [...shown];
    this.resultDisplay.forEach((child, at) => {
      child.processId ??= this.processId;
      child.zOrder = at;
      this.addChild(child);
      child.on(DisplayEvent.ATTRS_CHANGED, this.noteChange);
    });
    this.areChildrenNew = true;
    this.isClosePath = this.calculateIsClosePath();
  }

  calculateIsClosePath(): boolean {
    return this.resultDisplay.length > 0 && this.resultDisplay.every(({ isClosePath }) => isClosePath);
  }

  /** Puts the whole component on one layer. */
  private shareLook(): void {
    const { layerTag, layerColor, enableFill } = this;
    for (const child of this.resultDisplay) applyChanges(child, { layerTag, layerColor, enableFill });
  }

  /** Called when a font, a picture or the path kit has arrived. Arrivals at the same time cause only one run. */
  private completeLater(): void {
    if (this.isLate) return;
    this.isLate = true;
    queueMicrotask(() => {
      this.isLate = false;
      if (this.destroyed || !this.getRelativeContainer) return;
      this.stopWaiting?.();
      this.stopWaiting = undefined;
      // A component inside of another one is replaced by the outer one instead.
      if (this.rootNode) this.parseChildren();
      this.shareLook();
      this.emit(DrawEvent.CONTENT_UPDATED);
    });
  }

  // On the canvas.

  getCanvasAction({ getDisplayRenderData }: { getDisplayRenderData?: unknown }): void {
    this.getDisplayRenderData = getDisplayRenderData;
  }

  /** Called when the component has entered a canvas. Builds its content. */
  updateRelativeEleTransform(getContainer: () => Container): void {
    this.getRelativeContainer = getContainer;
    if (this.resultDisplay.length > 0) return;
    const { template, operations, childrenJSON } = this.originData;
    this.parseJSON({ template, operations, childrenJSON });
  }

  /** Gives every leaf what it needs on the canvas, and the settings of its process. */
  updateFlattenDisplay(reason: unknown = 'all'): void {
    trace('组件添加到画布');
    const { effectData } = this.originData;
    effectData.displayProcessConfigMap ??= {};
    const settings = effectData.displayProcessConfigMap;
    const viewType = (reason as { viewType?: ViewType }).viewType ?? this.config.viewType;
    for (const leaf of this.getFlattenDisplay()) {
      for (let part: Display | null = leaf; part && part !== this; part = part.parent as Display | null) {
        part.rootComponentId = this.id;
      }
      if (!leaf.processId || !settings[leaf.processId]) inheritProcessIds(leaf);
      if (this.partsSourceId && leaf.processId === this.processId) leaf.sourceId = this.partsSourceId;
      if (leaf.processId) settings[leaf.processId] ??= {};
      keepStrokes(leaf, () => this.getRelativeContainer?.());
      applyChanges(leaf, { viewType, ...settings[leaf.processId ?? ''] });
      if (leaf.isStrokeStyleVisible()) leaf.reDraw?.();
    }
  }

  setComponentProcessConfig(processId: string | undefined, config: DisplayPatch): void {
    if (processId) this.configure(new Set([processId]), config);
  }

  /** Sets the config of all parts, except those whose process has a part for which `isOdd` is true. */
  setPartsConfig(config: DisplayPatch, isOdd = (_part: Display) => false): void {
    const parts = this.getFlattenDisplay();
    const processIds = new Set(parts.flatMap(({ processId }) => processId || []));
    for (const part of parts) if (isOdd(part)) processIds.delete(part.processId!);
    this.configure(processIds, config);
  }

  private configure(processIds: ReadonlySet<string>, config: DisplayPatch): void {
    const { effectData } = this.originData;
    const settings = { ...effectData.displayProcessConfigMap };
    for (const processId of processIds) settings[processId] = { ...settings[processId], ...config };
    effectData.displayProcessConfigMap = settings;
    // Applied at once. Otherwise the change would show up only when the content is next rebuilt.
    for (const leaf of this.getFlattenDisplay()) {
      if (processIds.has(leaf.processId!)) applyChanges(leaf, config);
    }
    this.areChildrenNew = true;
  }

  /** Puts all parts back on the component's layer. */
  gatherParts(): void {
    const { effectData } = this.originData;
    const settings = Object.entries(effectData.displayProcessConfigMap ?? {}).map(
      ([processId, { layerTag: _tag, layerColor: _color, ...others }]) => [processId, others],
    );
    effectData.displayProcessConfigMap = Object.fromEntries(settings);
    this.shareLook();
  }

  getComponentProcessConfig(processId: string): DisplayPatch | undefined {
    return this.originData.effectData.displayProcessConfigMap?.[processId];
  }

  findTemplateItemById(id: string | undefined, deep = true): TemplateItem | undefined {
    if (!id) return undefined;
    if (id === this.tempId) return this as unknown as TemplateItem;
    if (deep) return findTemplateItemInArray(this.template, id);
    return this.template.find((item) => item.id === id);
  }

  isTemplateItem({ id }: Display): boolean {
    return this.template.some((item) => item.id === id);
  }

  updateLeafDisplayAttrs(display: Display, record: DisplayPatch): void {
    const leaves = display instanceof KComponent ? display.getFlattenDisplay() : [display];
    for (const leaf of leaves) leaf.parseJSON(record);
    this.areChildrenNew = true;
  }

  updateData(): void {}

  override destroy(options?: DestroyOptions): void {
    if (this.destroyed) return;
    this.stopWaiting?.();
    this.builder.destroy();
    super.destroy(options);
  }
}

registerDisplay(DisplayType.COMPONENT, (record) => {
  if (!record) throw new Error('A component is made from its record');
  return new KComponent(record, { updateChildrenID: record.updateChildrenID === true });
});
