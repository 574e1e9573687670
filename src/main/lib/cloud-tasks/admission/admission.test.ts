import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { authorizeConversationFile } from '#main/lib/data/chats/conversation-files.ts';
import { FileCatalogue } from '#services/local-backend/file-store/file-catalogue.ts';
import { publishFiles } from '#services/local-backend/task-runner/task-files.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { LOCAL_AGENT_ID } from '#shared/cloud-sessions/protocol.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { CloudFileAccess } from '../files/cloud-file-access.ts';
import { CloudTaskOutputService } from '../files/cloud-task-output-service.ts';
import { CloudAdmissionSuccessRepository } from './admission-success-repository.ts';
import { type AdmissionContext, CloudAdmissionService } from './cloud-admission-service.ts';
import { captureCloudSidebarArtifact, restoreCloudSidebarArtifact } from './side-artifacts.ts';

const scope = { runtimeId: 'runtime', generation: 1 };

function setUp(answer: () => Promise<Response>) {
  const file = path.join(temporaryDirectory(), 'state', 'admission.json');
  const context: AdmissionContext = {
    ready: true,
    scope,
    userId: 'ann',
    orgId: 'torvane',
    environment: 'production',
    endpoint: 'https://admission.example/check',
  };
  const fetch = vi.fn<typeof globalThis.fetch>(answer);
  const create = () =>
    new CloudAdmissionService({
      context: () => context,
      successes: new CloudAdmissionSuccessRepository(file),
      requestTicket: async ({ orgId }) => `ticket of ${orgId}`,
      fetch,
    });
  return { context, create, fetch, file };
}

test('an admission is remembered for one user of one organisation', async () => {
  const { context, create, fetch, file } = setUp(async () => Response.json({ passed: true }));
  const service = create();
  expect(await service.describe()).toMatchObject({
    userId: 'ann',
    orgId: 'torvane',
    passed: false,
  });
  expect((await service.check('1', scope)).passed).toBe(true);
  const [url, init] = fetch.mock.calls[0]!;
  expect((url as URL).href).toBe('https://admission.example/check');
  expect(init?.headers).toMatchObject({ Authorization: 'Bearer ticket of torvane' });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(file, 'utf8')).not.toContain('ann');
  expect((await create().describe()).passed).toBe(true);

  const { contextKey } = await service.describe();
  context.userId = 'bob';
  expect(await service.describe()).toMatchObject({ userId: 'bob', passed: false });
  expect((await service.describe()).contextKey).not.toBe(contextKey);
  context.orgId = null;
  expect((await service.describe()).passed).toBe(true);
  await expect(service.check('1', { ...scope, generation: 2 })).rejects.toThrow('STALE_CONTEXT');
});

test('a refusal ends an earlier admission, and a change of the user ends a pending one', async () => {
  const answers = [{ passed: true }, { passed: false }, { unexpected: true }, { passed: true }];
  const { context, create, file } = setUp(async () => {
    if (answers.length === 1) {
      context.userId = 'bob';
      service.synchronize();
    }
    return Response.json(answers.shift());
  });
  const service = create();
  await service.check('1', scope);
  expect((await service.check('1', scope)).passed).toBe(false);
  expect(existsSync(file)).toBe(false);
  await expect(service.check('1', scope)).rejects.toThrow('PROTOCOL_UNSUPPORTED');
  await expect(service.check('1', scope)).rejects.toThrow('STALE_CONTEXT');
  expect(existsSync(file)).toBe(false);

  context.endpoint = 'http://admission.example';
  await expect(service.check('1', scope)).rejects.toThrow('CAPABILITY_UNAVAILABLE');
});

test('a damaged record counts as none and is replaced', async () => {
  const file = path.join(temporaryDirectory(), 'admission.json');
  const repository = new CloudAdmissionSuccessRepository(file);
  await repository.write(undefined);
  writeFileSync(file, '{"contextKey":');
  expect(await repository.read()).toBeUndefined();
  const record = { contextKey: 'key', admittedAt: new Date().toISOString() };
  const [, read] = await Promise.all([repository.write(record), repository.read()]);
  expect(read).toEqual(record);
});

test("a tab's file comes back after a restart, as a copy that viewers may show", async () => {
  const state = temporaryDirectory();
  const work = path.join(temporaryDirectory(), 'work');
  const workspaces = temporaryDirectory();
  const backend = await startTestBackend({ folder: state });
  onTestFinished(() => backend.close());
  const { accessToken: token } = backend.signIn();
  const catalogue = new FileCatalogue(state, backend.accounts.identities[0].id);
  const write = async (content: string): Promise<void> => {
    mkdirSync(path.join(work, 'output'), { recursive: true });
    writeFileSync(path.join(work, 'output', 'a.txt'), content);
    await publishFiles(catalogue, 'task', { root: path.dirname(work), work });
  };
  const requests: string[] = [];
  let isShown = true;
  const start = () => {
    const period = { runtimeId: crypto.randomUUID(), generation: 1 };
    const lease = { token, identityKey: 'identity', scope: period };
    const assertTask = (): void => {
      if (!isShown) throw new CloudTaskError('STALE_CONTEXT');
    };
    const outputs = new CloudTaskOutputService({
      access: new CloudFileAccess({
        context: {
          acquireCredential: async () => ({ kind: 'ready', lease }),
          isCurrent: () => true,
          canUseCloudFiles: () => true,
        },
        configuration: () => ({ apiBaseUrl: serviceOrigins.api, agentId: LOCAL_AGENT_ID }),
        fetch(url, init) {
          requests.push(new URL(url as string).pathname);
          return backend.fetch(url, init);
        },
      }),
      assertTask,
      chooseFile: async () => null,
    });
    const tasks: Parameters<typeof restoreCloudSidebarArtifact>[0] = {
      outputs,
      captureTaskSource: () => ({
        assertCurrent: assertTask,
        subscribe: () => () => {},
        isActive: () => true,
      }),
      captureSidebarFile: (owner, request) => outputs.captureSidebarFile(Number(owner), request),
      restoreSidebarFile: (owner, ...request) =>
        outputs.restoreSidebarFile(Number(owner), ...request),
    };
    return { tasks, outputs, task: { scope: period, taskId: 'task' } };
  };

  await write('first');
  const before = start();
  const [output] = await before.outputs.list(1, before.task);
  const { resourceId } = output!;
  const file = captureCloudSidebarArtifact(before.tasks, '1', { ...before.task, resourceId });
  const { tasks, task } = start();
  expect(() => captureCloudSidebarArtifact(tasks, '1', { ...task, resourceId })).toThrow(
    'NOT_FOUND',
  );
  const root = path.join(workspaces, '.remote-files/background-tasks');
  const restore = () => restoreCloudSidebarArtifact(tasks, '1', { ...task, file }, root);
  requests.length = 0;
  const { filePath, taskPath } = await restore();
  // The file may lie beyond the end of a long list.
  expect(requests.filter((request) => request.includes('/directories/'))).toEqual([]);
  expect(taskPath).toBe('/workspace/task/work/output/a.txt');
  expect(path.basename(filePath)).toBe('a.txt');
  const shown = { subChatId: artifactSpaceSessionId, path: filePath };
  expect(readFileSync(await authorizeConversationFile(shown, workspaces), 'utf8')).toBe('first');
  // What the user changed there would be lost.
  expect(statSync(filePath).mode & 0o222).toBe(0);
  expect((await restore()).filePath).toBe(filePath);
  expect(readdirSync(path.dirname(filePath))).toEqual(['a.txt']);

  await write('second');
  utimesSync(path.dirname(filePath), 0, 0);
  expect(readFileSync((await restore()).filePath, 'utf8')).toBe('second');
  // Nobody has looked at the first version for a long time.
  expect(readdirSync(root)).toHaveLength(1);
  isShown = false;
  await expect(restore()).rejects.toThrow('STALE_CONTEXT');
});
