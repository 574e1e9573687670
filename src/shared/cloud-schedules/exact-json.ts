import { isInteger, parse, stringify } from 'lossless-json';

/** Parses JSON without rounding: an integer that a number cannot hold becomes a bigint. Throws if it is invalid. */
export function parseExactJson(text: string): unknown {
  return parse(text, undefined, (digits) => {
    const value = Number(digits);
    return isInteger(digits) && !Number.isSafeInteger(value) ? BigInt(digits) : value;
  });
}

/** Writes a bigint as a JSON integer. */
export function toExactJson(value: object): string {
  return stringify(value)!;
}
