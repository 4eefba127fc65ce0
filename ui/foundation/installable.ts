import type { App, AppContext, Component } from 'vue';

export type Installable<T extends Component> = T & { install(app: App): void };

/** Allows to register a component alone with `app.use`, under its own name. */
export function makeInstallable<T extends Component>(component: T): Installable<T> {
  return Object.assign(component, {
    install(app: App) {
      app.component(component.name!, component);
    },
  });
}

let installedContext: AppContext | null = null;

/** Stores the application in which the kit is installed. Layers that are opened from code need it to find components. */
export function setKitContext(app: App): void {
  installedContext = app._context;
}

export function kitContext(): AppContext | null {
  return installedContext;
}
