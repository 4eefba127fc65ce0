import { ServiceRegistry } from '../kit/service-registry';
import { BoolComputeService, type BoolService } from './bool-op';

const NAME = 'skiaBoolHandle';

// Until the host registers another one, for example one that computes in a worker.
ServiceRegistry.instance.register(NAME, BoolComputeService, { isSingleton: true });

export const boolService = (): BoolService => ServiceRegistry.instance.resolve<BoolService>(NAME);
