import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';

/** A named number, text or switch that a component's template and operations refer to as `{{name}}`. */
export interface ComponentProp extends Record<string, unknown> {
  value: unknown;
  /** For "number" and "boolean", parameters of the same name are converted from text. */
  type?: string;
}

export type ComponentProps = Record<string, ComponentProp>;

export interface ComponentOperation {
  /** The operation's key in the table of operations. */
  key: string;
  /** May contain placeholders and references to the template's displays: "$1" is the first one. */
  params?: Record<string, unknown>;
}

/** A display's record, or the `metaId` of a record that several items share. */
export type TemplateItem = DisplayPatch & { metaId?: string; selectTempId?: string };

export interface ComponentContent {
  props: ComponentProps;
  /** The displays that the operations start from. */
  template: TemplateItem[];
  operations: ComponentOperation[];
  meta: Record<string, DisplayPatch>;
  variable: Record<string, unknown>;
  /** How editors group the props. */
  propsFolders: unknown[];
  /** Settings of the parts, by process id. */
  effectData: { displayProcessConfigMap?: Record<string, DisplayPatch> } & Record<string, unknown>;
  /** The result of the last run of the operations. If it is given, they need not run again. */
  childrenJSON: DisplayJSON[];
}

export type ComponentRecord = DisplayJSON &
  ComponentContent & {
    type: 'COMPONENT';
    width: number;
    height: number;
    isFill: boolean;
    enableFill: boolean;
    /** The component's parts as a flat list, for readers that don't know components. */
    flattenDisplayJSON?: DisplayJSON[];
  };

export type ComponentPatch = DisplayPatch & Partial<ComponentContent>;
