import { mkdirSync, realpathSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { errorCode } from '#shared/errors.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { chats } from '../chats/schema.ts';
import { PathManager } from '../paths/path-manager.ts';
import { assertIdentityFileAccess } from './identity-file-access.ts';

const ann = testIdentityScope('ann').identityKey;
const bob = testIdentityScope('bob').identityKey;
const mismatch = 'IDENTITY_OWNER_MISMATCH';

function createDevice() {
  const database = openTestDatabase();
  const root = realpathSync(temporaryDirectory());
  const create = (...segments: string[]): string => {
    const directory = path.resolve(root, ...segments);
    mkdirSync(directory, { recursive: true });
    return directory;
  };
  const home = create('home');
  const accessOfAnn = (file: string, kind?: 'local-artifact') => {
    try {
      runWithTestIdentity(() => assertIdentityFileAccess(file, kind, [home]), 'ann');
      return 'allowed';
    } catch (error) {
      return errorCode(error);
    }
  };
  return { database, root, home, create, accessOfAnn };
}

it.each([
  ['current', '', false],
  ['legacy', '', true],
  ['migration job', 'v2/1', false],
])('keeps data directories apart in the %s layout', (_layout, job, isLegacy) => {
  const { root, home, create, accessOfAnn } = createDevice();
  const skillsOf = (key: string) =>
    create(PathManager.identityResourceDirectory(path.join(home, job), key, isLegacy), 'skills');
  symlinkSync(skillsOf(bob), path.join(root, 'link'));
  expect(accessOfAnn(skillsOf(ann))).toBe('allowed');
  expect(accessOfAnn(skillsOf(bob), 'local-artifact')).toBe(mismatch);
  expect(accessOfAnn(path.join(root, 'link'))).toBe(mismatch);
  expect(accessOfAnn(path.join(root, 'missing'))).toBe('ENOENT');
});

it("protects another identity's task directory, but not a folder that the user picked", () => {
  const { database, create, accessOfAnn } = createDevice();
  const [annTask, bobTask] = [create('tasks/2026-03-01/a'), create('tasks/2026-03-01/b')];
  const documents = create('Documents');
  const output = create(bobTask, 'outputs');
  const insert = (chat: typeof chats.$inferInsert) => database.insert(chats).values(chat).run();
  insert({ identityKey: ann, worktreePath: annTask });
  insert({ identityKey: bob, worktreePath: bobTask });
  insert({ identityKey: bob, worktreePath: documents });
  expect([accessOfAnn(annTask), accessOfAnn(documents)]).toEqual(['allowed', 'allowed']);
  expect(accessOfAnn(output, 'local-artifact')).toBe(mismatch);

  insert({ identityKey: ann, outputDirectory: output });
  expect(accessOfAnn(output, 'local-artifact')).toBe('allowed');
  expect(accessOfAnn(output)).toBe(mismatch);
});
