import type { BatchEntryType } from './processing';

export interface BatchTemplate {
  /** Its place in the table. */
  order: number;
  [field: string]: unknown;
}

/** The host's table of templates for batches. */
export interface BatchTemplateService {
  batchTemplateData: {
    setEntryType(type: BatchEntryType): void;
    varListModel: { activeVar?: unknown[] };
  };
  toggleModalVisible(isVisible: boolean): void;
  /** By template id. */
  getProcessTableData(): Promise<Record<string, BatchTemplate>>;
}
