import type { App } from 'vue';
import type { RouteRecordRaw, Router } from 'vue-router';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[ModuleManager]');

/** A part of the application that brings its own routes and takes part in the start-up. */
export interface AppModule {
  name: string;
  routes: RouteRecordRaw[];
  /** Runs before the application exists. */
  appInit?(): Promise<void>;
  /** Runs once application and stores exist, before the router is installed. */
  appInstall?(app: App): void | Promise<void>;
  /** Runs when the root component is set up. */
  appCreated?(app?: App): void;
  /** Runs once the first page shows: what that page does without is loaded here. */
  appShown?(): Promise<void>;
}

/** Keeps the application's modules and drives their start-up; one that fails never stops the others. */
export class ModuleManager {
  private static instance: ModuleManager | undefined;

  static getInstance(): ModuleManager {
    ModuleManager.instance ??= new ModuleManager();
    return ModuleManager.instance;
  }

  readonly modules = new Map<string, AppModule>();
  app: App | undefined;
  router: Router | undefined;

  registerModule(module: AppModule): void {
    this.modules.set(module.name, module);
  }

  setApp(app: App): void {
    this.app = app;
  }

  setRouter(router: Router): void {
    this.router = router;
  }

  getRouter(): Router | undefined {
    return this.router;
  }

  getAllRoutes(): RouteRecordRaw[] {
    return [...this.modules.values()].flatMap((module) => module.routes);
  }

  appInit(): Promise<void> {
    return this.forEach('appInit', (module) => module.appInit?.());
  }

  integrateToMainApp(app: App, router: Router): Promise<void> {
    this.setApp(app);
    this.setRouter(router);
    return this.forEach('appInstall', async (module) => {
      await module.appInstall?.(app);
      for (const route of module.routes) router.addRoute(route);
    });
  }

  appCreated(app?: App): Promise<void> {
    return this.forEach('appCreated', (module) => module.appCreated?.(app));
  }

  appShown(): Promise<void> {
    return this.forEach('appShown', (module) => module.appShown?.());
  }

  private async forEach(
    hook: string,
    run: (module: AppModule) => void | Promise<void> | undefined,
  ): Promise<void> {
    const guarded = async (module: AppModule) => {
      try {
        await run(module);
      } catch (error) {
        logger.error(`Module ${module.name} ${hook} failed:`, error);
      }
    };
    await Promise.all([...this.modules.values()].map(guarded));
  }
}
