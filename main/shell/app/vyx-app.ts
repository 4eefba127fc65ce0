import type { ModalService } from './modal-service';

export const AppType = { App: 'app', Pad: 'pad' } as const;
export type AppType = (typeof AppType)[keyof typeof AppType];

/** The kind of application that is running, and its toasts and dialogs. */
class VyxApp {
  modal: ModalService | undefined;
  appData: unknown;
  appType: AppType = AppType.App;
  is12Inch = false;
  is32Inch = false;
  private factory: unknown;

  get canvasFactory(): unknown {
    if (!this.factory) throw new Error('canvasFactory not init');
    return this.factory;
  }

  setModal(modal: ModalService): this {
    this.modal = modal;
    return this;
  }

  setAppData(data: unknown): this {
    this.appData = data;
    return this;
  }

  setCanvasFactory(factory: unknown): this {
    this.factory = factory;
    return this;
  }

  setAppType(type: AppType): this {
    this.appType = type;
    return this;
  }

  setIs12Inch(flag: boolean): void {
    this.is12Inch = flag;
  }

  setIs32Inch(flag: boolean): void {
    this.is32Inch = flag;
  }

  /** Nothing to do here. Other front ends load their data in this method. */
  onPageLoad(): void {}
}

export const vyxApp = new VyxApp();
