/*
 * Registers the components of all the imported groups and the tooltip directive with a Vue app, so
 * that templates can use them without an import. The app is handed to setKitContext before
 * anything is registered.
 */
import type { App } from 'vue';
import { components as bars } from './bars';
import { components as basics } from './basics';
import { components as choice } from './choice';
import { components as feedback } from './feedback';
import { components as floating } from './floating';
import { vTooltip } from './floating/tooltip/tooltip-directive';
import { setKitContext } from './foundation/installable';
import { components as input } from './input';
import { components as layers } from './layers';
import { components as lists } from './lists';
import { components as media } from './media';

/**
 * Each group exports a list, and flat() joins them into one.
 */
const components = [basics, media, layers, floating, feedback, bars, choice, input, lists].flat();

/** Installs every component under its name. The host does this once, also for the extensions. */
export const kitInstaller = {
  install(app: App): void {
    setKitContext(app);
    // The `!` checks nothing at run time, so each listed component must have a name.
    for (const component of components) app.component(component.name!, component);
    app.directive('tooltip', vTooltip);
  },
};
