import { ServiceRegistry } from '../kit/service-registry';
import { BoolComputeService, type BoolService } from './bool-op';

const NAME = 'skiaBoolHandle';

// The default, until the host registers another service, such as one that uses a worker.
ServiceRegistry.instance.register(NAME, BoolComputeService, { isSingleton: true });

export const boolService = (): BoolService => ServiceRegistry.instance.resolve<BoolService>(NAME);
