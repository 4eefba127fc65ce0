/*
 * Defines one link key whose value may be any object.
 */
import type { LinkKey } from '../../foundation/relations';

export const TOOLBAR: LinkKey<object> = Symbol('ovd-toolbar');
