import type { App } from 'vue';
import type { RouteRecordRaw, Router } from 'vue-router';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[ModuleManager]');

/** A part of the application that adds its own routes and takes part in the start. */
export interface AppModule {
  name: string;
  routes: RouteRecordRaw[];
  /** Runs before the application is created. */
  appInit?(): Promise<void>;
  /** Runs when the application and the stores exist, before the router is installed. */
  appInstall?(app: App): void | Promise<void>;
  /** Runs when the root component is set up. */
  appCreated?(app?: App): void;
  /** Runs after the first page is shown. Everything that this page doesn't need is loaded here. */
  appShown?(): Promise<void>;
}

/** Starts the application's modules. If one fails, the others still start. */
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
