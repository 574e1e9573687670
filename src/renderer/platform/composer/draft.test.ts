import { expect, it } from 'vitest';
import { emptyDraft, insertSuggestion } from './draft.ts';

const pdf = { label: '@pdf', token: '@[skill:pdf]' };
const report = { label: '@report', token: '@[skill:report]' };

it('puts a suggestion before what the user has written, in place of the last suggestion', () => {
  const written = { ...emptyDraft, text: 'Sum up @report', mentions: [report] };
  const first = insertSuggestion(written, { text: '@pdf ', mentions: [pdf] });
  expect(first).toMatchObject({ text: '@pdf Sum up @report', mentions: [pdf, report] });
  const second = insertSuggestion(first, { text: 'Tidy the folder.', mentions: [] });
  expect(second.text).toBe('Tidy the folder.\n\nSum up @report');
  const changed = { ...second, text: 'Tidy up.' };
  expect(insertSuggestion(changed, { text: '@pdf ', mentions: [pdf] }).text).toBe('@pdf Tidy up.');
});
