import { expect, it } from 'vitest';
import { emptyDraft, insertSuggestion, restoreOutgoing } from './draft.ts';
import { splitAtMentions } from './mentions.ts';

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

it('keeps apart the files of one name that two texts mention, when it joins them', () => {
  const mentionOf = (folder: string) => ({
    label: '@report.pdf',
    token: `@[file:local:${folder}/report.pdf]`,
  });
  const messageOf = (text: string, folder: string) => ({
    ...emptyDraft,
    text,
    mentions: [mentionOf(folder)],
    userMessageId: folder,
    mode: 'agent' as const,
  });
  const outgoing = [messageOf('Sum up @report.pdf', 'may'), messageOf('Print @report.pdf', 'june')];
  const restored = restoreOutgoing({ ...emptyDraft, outgoing });
  const suggested = insertSuggestion(outgoing[1]!, outgoing[0]!);
  for (const { text, mentions } of [restored, suggested]) {
    const named = splitAtMentions(text, mentions).flatMap((piece) =>
      typeof piece === 'string' ? [] : piece.token,
    );
    expect(named).toEqual(outgoing.map((message) => message.mentions[0]!.token));
  }
});
