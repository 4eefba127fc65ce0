import type { ExtModule } from '@/ext-framework/contract/ext';
import type { ExtConfig } from '@/ext-framework/contract/ext-config';
import { machineModels } from '../models';

// The host's only way to the extensions. In the built app each of them is a module of its own; in development their sources
// are loaded directly.

const sources = import.meta.env.DEV ? import.meta.glob<ExtModule>('/exts/*/index.ts') : undefined;

/** The registry's entries in their order, each with the path of its module. */
export function readExtConfigs(): ExtConfig[] {
  return machineModels.map(({ name, extId, versionId, workspaceId, tagName, alias }) => ({
    name,
    extId,
    versionId,
    workspaceId,
    tagName,
    alias,
    indexPath: sources ? `/exts/${extId}/index.ts` : new URL(`exts/${extId}/index.js`, document.baseURI).href,
  }));
}

export async function importExtension(indexPath: string): Promise<ExtModule> {
  if (sources) {
    const load = sources[indexPath];
    if (!load) throw new Error(`there is no ${indexPath}`);
    return load();
  }
  linkStyle(new URL('style.css', indexPath).href);
  return import(/* @vite-ignore */ indexPath);
}

function linkStyle(href: string): void {
  if (document.querySelector(`link[href="${href}"]`)) return;
  document.head.append(Object.assign(document.createElement('link'), { rel: 'stylesheet', href }));
}
