/*
 * Defines how the items of a collapse ask for and toggle their state by name.
 */
import type { LinkKey } from '../../foundation/relations';
import type { Numeric } from '../../foundation/units';

export interface CollapseParent {
  isOpen: (name: Numeric) => boolean;
  toggle: (name: Numeric) => void;
}

export const COLLAPSE: LinkKey<CollapseParent> = Symbol('collapse');
