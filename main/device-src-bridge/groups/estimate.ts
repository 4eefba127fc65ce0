import { requireExt } from '@/main/device-src-bridge/core/device-access';
import { assertExtMethod } from '../core/call';

/** How long the given program takes, or by default the current job's; null if that is unknown. */
export async function estimateSeconds(gcodePath?: string): Promise<{ seconds: number | null }> {
  const ext = requireExt();
  const method = gcodePath ? 'estimatedTimeByGcodePath' : 'estimatedTime';
  const seconds = await Promise.resolve()
    .then(() => assertExtMethod(ext, method)(...(gcodePath ? [gcodePath] : [])))
    .catch(() => null);
  const isTold = typeof seconds === 'number' && Number.isFinite(seconds) && seconds > 0;
  return { seconds: isTold ? Math.ceil(seconds) : null };
}
