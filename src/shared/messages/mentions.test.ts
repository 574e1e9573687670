import { expect, test } from 'vitest';
import {
  buildImageAttachmentMention,
  decodeLocalImageAttachmentMention,
  decodeImageAttachmentMentionPath,
  readLocalImageAttachmentTags,
  renderImageAttachmentMention,
} from './image-mentions.ts';
import { rewriteMentionPaths } from './mention-paths.ts';
import {
  findMentionTokens,
  parseSkillMentionReference,
  serializeSkillMentionReference,
} from './mention-tokens.ts';

test('an image keeps its path and its place from the composer to the transcript', () => {
  const path = '/home/“me” & you/图 <1>.png';
  const local = { source: { kind: 'local-path', path }, ordinal: 2 } as const;
  const token = buildImageAttachmentMention(path, local);
  const [mention] = findMentionTokens(`Look at ${token} here`);
  const body = mention?.body ?? '';
  expect(decodeLocalImageAttachmentMention(body)).toEqual(local);
  const rawTag = renderImageAttachmentMention(body);
  expect(readLocalImageAttachmentTags(`Look at ${rawTag} here`)).toEqual([{ ...local, rawTag }]);
  const copy = findMentionTokens(buildImageAttachmentMention(path))[0]?.body ?? '';
  expect(decodeImageAttachmentMentionPath(copy)).toBe(path);
  expect(readLocalImageAttachmentTags(renderImageAttachmentMention(copy))).toEqual([]);
});

test.each([
  ['a repeated place', ['0', '0'], ''],
  ['a place with a leading zero', ['01'], ''],
  ['a fifth attribute', ['0'], ' more="1"'],
  ['an entity that is none of ours', ['0'], '', '/a&nbsp;b'],
  ['a path that is not absolute', ['0'], '', 'a.png'],
])('%s spoils all tags', (_name, ordinals, more, file = '/a.png') => {
  const tags = ordinals.map(
    (ordinal) =>
      `<user-pasted-image file="${file}" source="local-path" source-version="1" ordinal="${ordinal}"${more}/>`,
  );
  expect(readLocalImageAttachmentTags(tags.join('\n'))).toBeUndefined();
});

test.each([
  ['pdf', { runtimeName: 'pdf' }],
  [
    serializeSkillMentionReference({ runtimeName: 'pdf', pluginSkillId: 'plugin:a b/skill/c' }),
    { runtimeName: 'pdf#plugin-skill:plugin%3Aa%20b%2Fskill%2Fc' },
  ],
  [
    serializeSkillMentionReference({ runtimeName: 'pdf', pluginSkillId: 'plugin:a/skill/c]' }),
    { runtimeName: 'pdf', pluginSkillId: 'plugin:a/skill/c]' },
  ],
  ['pdf#plugin-skill:%', { runtimeName: 'pdf#plugin-skill:%' }],
])('the skill %s', (body, reference) => {
  expect(findMentionTokens(`@[skill:${body}]`)[0]?.body).toBe(body);
  expect(parseSkillMentionReference(body)).toEqual(reference);
});

test('follows moved files in tokens, and leaves every other token and text as it is', () => {
  const tokensIn = (folder: string) => {
    const path = `${folder}/a.png`;
    return [
      buildImageAttachmentMention(path),
      buildImageAttachmentMention(path, { source: { kind: 'local-path', path }, ordinal: 3 }),
      `@[file:external:${folder}/b.txt]`,
      `@[pasted:9:see /old|${folder}/c.txt]`,
      '/old/plain @[file:local:old/d.txt] @[image:/elsewhere/e.png] @[folder:local:/old]',
    ].join(' and ');
  };
  const move = (path: string) => path.replace('old', 'new');
  expect(rewriteMentionPaths(tokensIn('/old'), move)).toBe(tokensIn('/new'));
});
