import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { readNamedSkillMd, skillDocumentPath } from './skill-document.ts';
import { readSkillExamples } from './skill-examples.ts';

const shipped = path.join(applicationDirectory(), 'resources/skills');

test('every shipped skill loads with examples in both languages', async () => {
  for (const folderName of readdirSync(shipped)) {
    const directory = path.join(shipped, folderName);
    expect((await readNamedSkillMd(skillDocumentPath(directory)))?.header).toMatchObject({
      name: folderName,
      description: expect.stringMatching(/\. Use it /),
      descriptionZh: expect.stringMatching(/\p{Script=Han}/u),
    });
    const { examples, isFallback } = await readSkillExamples(directory, 'zh-CN');
    expect(isFallback).toBe(false);
    expect(examples[0]?.prompt).toMatch(/\p{Script=Han}/u);
  }
});
