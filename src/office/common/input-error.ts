/** A failure that the caller can act on. Its message is printed as it is, without a stack trace. */
export class InputError extends Error {}

/** Returns the item with a number that counts from 1. Throws an error that names the valid range. */
export function pickNumbered<Item>(items: readonly Item[], number: number, noun: string): Item {
  const item = items[number - 1];
  if (item !== undefined) return item;
  throw new InputError(`There is no ${noun} ${number}. The last one is ${items.length}.`);
}
