import type { BatchTemplate, BatchTemplateService } from '../../contract/batch-templates';
import { BatchEntryType } from '../../contract/processing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

export interface BatchTemplateStatus {
  /** The order numbers of the current step. */
  processing: number[];
  beginTemplateOrder?: number;
  endTemplateOrder?: number;
  /** The end of the previous step. */
  lastTimeTemplateOrder?: number;
  skipped: number[];
}

/** Assigns the templates of a batch to the places of each step. */
export class BatchTemplates {
  originBatchTemplateData: (BatchTemplate & { templateId: string })[] = [];
  /** The templates that still have to run. */
  batchTemplateData: (BatchTemplate & { templateId: string })[] = [];
  isBatchTemplateEmpty = false;
  readonly batchTemplateStatus: BatchTemplateStatus = { processing: [], skipped: [] };

  constructor(
    private readonly ext: Pick<DeviceExtBase, 'extInfo'>,
    private readonly host?: BatchTemplateService,
  ) {}

  private get service(): BatchTemplateService {
    if (!this.host) throw new Error('The host has no templates for batches.');
    return this.host;
  }

  toggleBatchProcessModalVisible(isVisible: boolean): void {
    this.service.batchTemplateData.setEntryType(BatchEntryType.BATCH_PROCESSING);
    this.service.toggleModalVisible(isVisible);
  }

  checkVariableElement(): boolean {
    return Boolean(this.service.batchTemplateData.varListModel.activeVar?.length);
  }

  async getBatchTemplateData(): Promise<void> {
    // Cleared first: if the table can't be read, the templates of the last batch must not run again.
    this.originBatchTemplateData = [];
    this.batchTemplateData = [];
    const table = Object.entries(await this.service.getProcessTableData());
    this.originBatchTemplateData = table.map(([templateId, template]) => ({ ...template, templateId }));
    this.batchTemplateData = [...this.originBatchTemplateData];
  }

  initBatchTemplateSkipped(): void {
    Object.assign(this.batchTemplateStatus, {
      skipped: [],
      beginTemplateOrder: undefined,
      endTemplateOrder: undefined,
    });
    this.isBatchTemplateEmpty = false;
    this.ext.extInfo = { batchTemplateSkip: [] };
  }

  /** Assigns the next templates to the places of a step. Answers the places that got one. */
  calculateBatchTemplateStatus<T extends object>(places: T[]): (T & { batchTemplateItemId: string })[] {
    const templates = this.batchTemplateData.slice(0, places.length);
    const status = this.batchTemplateStatus;
    status.lastTimeTemplateOrder = status.endTemplateOrder;
    status.processing = templates.map(({ order }) => order);
    status.beginTemplateOrder = templates[0]?.order;
    // If the step isn't full, the former end stays.
    status.endTemplateOrder = templates[places.length - 1]?.order ?? status.endTemplateOrder;
    this.keepPending(this.batchTemplateData.slice(places.length));
    return templates.map(({ templateId }, at) => ({ ...places[at]!, batchTemplateItemId: templateId }));
  }

  skipBatchTemplate(skippedOrder: number): void {
    const { skipped } = this.batchTemplateStatus;
    skipped.push(skippedOrder);
    this.ext.extInfo = { batchTemplateSkip: [...skipped] };
    this.keepPending(this.batchTemplateData.filter(({ order }) => order !== skippedOrder));
  }

  private keepPending(templates: typeof this.batchTemplateData): void {
    this.batchTemplateData = templates;
    if (templates.length === 0) this.isBatchTemplateEmpty = true;
  }
}
