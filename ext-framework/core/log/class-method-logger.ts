/*
 * Makes a class decorator that replaces the methods on the prototype with wrappers. A wrapper logs
 * the arguments, runs the original and logs its result or error, then passes either on to the
 * caller, for promises once they settle.
 */
import { extLogger } from './ext-logger';

type Method = (this: unknown, ...args: unknown[]) => unknown;
type Class = { readonly name: string; readonly prototype: object };

/**
 * The wrappers made so far. They are skipped when a class is decorated again, otherwise each call
 * would be logged twice.
 */
const traced = new WeakSet<object>();

/**
 * Logs every call of the class's own methods if "enableClassLogger" is "true" in the page's storage. That is read once, when
 * the class is loaded.
 */
export function classMethodLogger({
  className,
  excludeMethods = [],
}: {
  className?: string;
  excludeMethods?: string[];
} = {}): (target: Class) => void {
  return (target) => {
    if (localStorage.getItem('enableClassLogger') !== 'true') return;
    console.log('className', className, target.name, target.constructor.name);
    const { prototype } = target;
    // Descriptors are read instead of values, so getters aren't run here. They have no value and
    // stay untraced.
    for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      const isPlain = typeof member.value === 'function' && !traced.has(member.value);
      if (!isPlain || name === 'constructor' || excludeMethods.includes(name)) continue;
      const value = traceMethod(member.value, `[${className || target.name}.${name}]:`);
      Object.defineProperty(prototype, name, { ...member, value });
    }
  };
}

function traceMethod(method: Method, prefix: string): Method {
  const logResult = (result: unknown) => {
    extLogger.info(`${prefix} result:`, result ?? '');
    return result;
  };
  const logError = (error: unknown): never => {
    extLogger.error(`${prefix} error:`, error);
    throw error;
  };
  // Not an arrow function, because the method needs the caller's "this".
  const tracedMethod: Method = function (...args) {
    extLogger.info(`${prefix} params:`, ...args);
    let result: unknown;
    try {
      result = method.apply(this, args);
    } catch (error) {
      return logError(error);
    }
    // Anything with a "then" method counts as pending, so the settled value is logged and not the
    // promise.
    const isPending = typeof (result as PromiseLike<unknown> | undefined)?.then === 'function';
    return isPending ? Promise.resolve(result).then(logResult, logError) : logResult(result);
  };
  traced.add(tracedMethod);
  return tracedMethod;
}
