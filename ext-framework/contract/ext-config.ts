/** One entry of the extension registry. */
export interface ExtConfig {
  /** Display name of the model line. */
  name: string;
  /** Also the folder of the extension's module. */
  extId: string;
  /** The extension's number in the design application. */
  versionId: string;
  /** Package id; two entries may share one. */
  workspaceId: string;
  /** The model label of its devices. */
  tagName: string;
  /** Further ids that select the entry. */
  alias?: string[];
  /** Path of the module to import; added when the registry is read. */
  indexPath?: string;
}
