import { expect, it } from 'vitest';
import { trimText, trimTextEnd } from './trim-text.ts';

it('removes characters from the ends of a text, however long their runs are', () => {
  // An expression for the end would need minutes for a run that does not stand there.
  const run = ' .'.repeat(200_000);
  expect(trimText(`${run}a${run}b${run}`, /[.\s]/)).toBe(`a${run}b`);
  expect(trimTextEnd(`${run}a${run}b${run}`, /[.\s]/)).toBe(`${run}a${run}b`);
  expect(trimText(run, /[.\s]/)).toBe('');
});
