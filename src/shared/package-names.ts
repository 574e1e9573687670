import { CodedError } from './errors.ts';
import { escapeHidden } from './hidden-characters.ts';

/** These would end the quotation in which a question shows a name, and the rest would pass for the question's own words. */
const quotationMark = /["“”„‟«»「」『』〝〞〟＂❝❞]/u;

/** Returns whether a question can show the name as it is, without it looking like anything else. */
export function isPlainName(name: string): boolean {
  return escapeHidden(name) === name && !/[\n\t]/.test(name) && !quotationMark.test(name);
}

/**
 * Checks the names that a package gives to itself and to what it brings, before it is installed. Values that are no texts
 * are left to other checks.
 */
export function assertPlainNames(names: readonly unknown[]): void {
  for (const name of names) {
    if (typeof name !== 'string' || isPlainName(name)) continue;
    throw new CodedError('PACKAGE_NAME_MISLEADING', {
      message: `Names may hold neither invisible characters nor quotation marks: ${escapeHidden(name)}`,
    });
  }
}
