import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';

/** A named number, text or switch that a component's template and operations refer to as `{{name}}`. */
export interface ComponentProp extends Record<string, unknown> {
  value: unknown;
  /** "number" and "boolean" turn the parameters of the same name back into such. */
  type?: string;
}

export type ComponentProps = Record<string, ComponentProp>;

export interface ComponentOperation {
  /** Its row in the table of operations. */
  key: string;
  /** May hold placeholders and references to the template's displays: "$1" is the first. */
  params?: Record<string, unknown>;
}

/** A display's record, or the `metaId` of one that several items share. */
export type TemplateItem = DisplayPatch & { metaId?: string; selectTempId?: string };

export interface ComponentContent {
  props: ComponentProps;
  /** The displays before the operations. */
  template: TemplateItem[];
  operations: ComponentOperation[];
  meta: Record<string, DisplayPatch>;
  variable: Record<string, unknown>;
  /** How editors group the props. */
  propsFolders: unknown[];
  /** Settings of the leaves, by their process. */
  effectData: { displayProcessConfigMap?: Record<string, DisplayPatch> } & Record<string, unknown>;
  /** What the last run of the operations gave: with it, nothing has to run. */
  childrenJSON: DisplayJSON[];
}

export type ComponentRecord = DisplayJSON &
  ComponentContent & {
    type: 'COMPONENT';
    width: number;
    height: number;
    isFill: boolean;
    enableFill: boolean;
    /** The leaves, for those who know no components. */
    flattenDisplayJSON?: DisplayJSON[];
  };

export type ComponentPatch = DisplayPatch & Partial<ComponentContent>;
