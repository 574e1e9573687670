import { expect, test } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { hostileApprovals } from '#test/hostile-approvals.ts';
import { listNotes, showApproval } from './show-approval.ts';

const t = createTranslator('en');

test.for(hostileApprovals)('%s hide nothing from the user', ([, description, decisive]) => {
  const shown = showApproval(description, t);
  const text = `${shown.subject}\n${listNotes(shown, t)}`;
  expect(text).toContain(decisive);
  expect(text.split('\n').length).toBeLessThan(40);
  expect(text).not.toMatch(
    /[^\S\n]{40}|\n\s*\n\s*\n\s*\n|[\u202A-\u202E\u{E0000}-\u{E007F}]|\p{M}{9}/u,
  );
  expect(shown.title.length + (shown.reason?.length ?? 0)).toBeLessThan(450);
});
