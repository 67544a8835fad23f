/** What a line of the contract is made of: a request with its reply, or a push with its payload. */

/** Carries a type through a table; never called. */
export type TypeOf<T> = () => T;

export interface Method<C extends string, A extends unknown[], P extends readonly unknown[], R> {
  readonly channel: C;
  /** The values that travel, made from the method's arguments. */
  readonly payload: (...args: A) => P;
  readonly reply?: TypeOf<R>;
}

export function reply<R>(): R {
  throw new TypeError('a reply type is no value');
}

/** The payload's type of a push, in a table of pushes by channel. */
export function payload<P>(): P {
  throw new TypeError('a payload type is no value');
}

export function method<C extends string, A extends unknown[], P extends readonly unknown[], R>(
  channel: C,
  payloadOf: (...args: A) => P,
  _reply: TypeOf<R>,
): Method<C, A, P, R> {
  return { channel, payload: payloadOf };
}

export const nothing = (): [] => [];
export const one = <T>(value: T): [T] => [value];
