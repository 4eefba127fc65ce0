import type { App, AppContext, Component } from 'vue';

export type Installable<T extends Component> = T & { install(app: App): void };

/** Lets a component be registered on its own with `app.use`, under its own name. */
export function makeInstallable<T extends Component>(component: T): Installable<T> {
  return Object.assign(component, {
    install(app: App) {
      app.component(component.name!, component);
    },
  });
}

let installedContext: AppContext | null = null;

/** Remembers the application that the kit lives in: layers opened from code resolve components through it. */
export function setKitContext(app: App): void {
  installedContext = app._context;
}

export function kitContext(): AppContext | null {
  return installedContext;
}
