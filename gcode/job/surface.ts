import { GcodeFileLayout } from './file-layout';
import type { JobPlatform } from './platform';

// The measured surface of a curved job, under the name that the manifest's parameters give.

export function copyCurveSurface(platform: JobPlatform): Promise<unknown> {
  return copyToJob(platform, GcodeFileLayout.surfacePath, 'surface.txt');
}

export function copyCylSurface(platform: JobPlatform): Promise<unknown> {
  return copyToJob(platform, GcodeFileLayout.cylJsonPath, 'cyl_json.txt');
}

function copyToJob({ fs, appDataPath }: JobPlatform, source: string, name: string): Promise<unknown> {
  return fs.copy(`${appDataPath}/${source}`, `${appDataPath}/${GcodeFileLayout.originalDataPath}${name}`);
}
