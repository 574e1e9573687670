import { appendFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import type { GuardedTurn } from '../guarded-turn.ts';
import type { DocumentCommand } from './document-command.ts';
import { DraftDocuments } from './draft-documents.ts';

test('until a turn ends, its agent can change what it has created, unless somebody else has', async () => {
  const [turn, next] = [{}, {}] as GuardedTurn[];
  const file = path.join(temporaryDirectory(), 'a.docx');
  const drafts = new DraftDocuments();
  const isDraft = (effect: DocumentCommand['effect'], call: string, at = turn!) =>
    drafts.areDrafts(at, call, [{ effect, path: file }] as DocumentCommand[]);

  expect(await isDraft('create', 'failed')).toBe(true);
  writeFileSync(file, 'By the user');
  expect(await isDraft('replace', 'call-1')).toBe(false);

  expect(await isDraft('create', 'call-2')).toBe(true);
  writeFileSync(file, 'Draft');
  await drafts.noteWritten(turn!, 'call-2');
  expect(await isDraft('change', 'call-3', next)).toBe(false);
  for (const [call, effect] of Object.entries({
    'call-4': 'change',
    'call-5': 'replace',
  } as const)) {
    expect(await isDraft(effect, call)).toBe(true);
    writeFileSync(file, `Better in ${call}`);
    await drafts.noteWritten(turn!, call);
  }
  const both = [
    { effect: 'create', path: `${file}2` },
    { effect: 'change', path: file },
  ] as DocumentCommand[];
  expect(await drafts.areDrafts(turn!, 'call-6', both)).toBe(true);
  appendFileSync(file, 'By the user');
  expect(await drafts.areDrafts(turn!, 'call-7', both)).toBe(false);
});
