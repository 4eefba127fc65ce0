type ServiceClass = new (...args: never[]) => object;

/** Services that the embedding application provides, by name. */
export class ServiceRegistry {
  static readonly instance = new ServiceRegistry();
  private readonly services = new Map<string, { service: ServiceClass; isSingleton: boolean }>();
  private readonly instances = new Map<string, object>();

  static getInstance(): ServiceRegistry {
    return ServiceRegistry.instance;
  }

  register(name: string, service: ServiceClass, { isSingleton = false } = {}): void {
    this.services.set(name, { service, isSingleton });
    // Removed, as the instance belongs to the old service.
    this.instances.delete(name);
  }

  /** A singleton is created with the arguments of the first call. */
  resolve<T extends object>(name: string, ...args: unknown[]): T {
    const entry = this.services.get(name);
    if (!entry) throw new Error(`Service not found: ${name}`);
    const existing = this.instances.get(name);
    if (existing) return existing as T;
    const made = new entry.service(...(args as never[]));
    if (entry.isSingleton) this.instances.set(name, made);
    return made as T;
  }

  clearInstances(): void {
    this.instances.clear();
  }
}
