import type { EditorStore } from '@/main/shell/modules/app-stores';
import { ModuleService } from '@/main/shell/modules/module-service';

/** The canvas module's store. Without one its operations do nothing. */
export const editorService = () => ModuleService.editorService();

/** A value of the canvas module's store, or undefined without a store: its stand-in has functions only. */
export function editorValue<Name extends keyof EditorStore>(name: Name): EditorStore[Name] | undefined {
  const value = editorService()[name];
  return typeof value === 'function' ? undefined : value;
}
