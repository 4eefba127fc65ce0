/** A method that hands the wrapped one and the call's arguments to the interceptor, on the same receiver. */
export function interceptMethod<T, A extends unknown[], R, I>(
  interceptor: (this: T, method: (this: T, ...args: A) => R, ...args: A) => I,
  method: (this: T, ...args: A) => R,
): (this: T, ...args: A) => I {
  return function (...args) {
    return interceptor.call(this, method, ...args);
  };
}
