/** Returns a method that passes the wrapped one and the arguments to the interceptor, with the same `this`. */
export function interceptMethod<T, A extends unknown[], R, I>(
  interceptor: (this: T, method: (this: T, ...args: A) => R, ...args: A) => I,
  method: (this: T, ...args: A) => R,
): (this: T, ...args: A) => I {
  return function (...args) {
    return interceptor.call(this, method, ...args);
  };
}
