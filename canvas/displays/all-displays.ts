import '../debug/bounds-trials';
import '../debug/geometry-trials';
import '../debug/preview-element';
import './bitmap/bitmap-display';
import './circle-display';
import './component/component-display';
import './line-display';
import './path-display';
import './pen-display';
import './point-shape-display';
import './polygon-display';
import './rect-display';
import './text/text-display';
import { createDisplayFn } from './factory';

// Makes the factory available to extensions. If another copy of the library was loaded first, its factory stays.
if (!('createDisplayFn' in globalThis)) {
  Object.defineProperty(globalThis, 'createDisplayFn', { value: createDisplayFn, enumerable: true });
}

export { createDisplayFn };
