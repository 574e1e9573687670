import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { expect, test } from 'vitest';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { type AccessRequest, allowDecision, denyDecision } from '../access/access-request.ts';
import { writeFiles } from '../test/files.ts';
import { createTestHome } from '../test/sandbox-request.ts';
import { appendVzxAttemptOutput, flushVzxAttemptOutput } from './runner/attempt-output.ts';
import { readVzxTimeoutMarker, selectVzxBlockedAccess } from './runner/attempt-results.ts';
import { decodeVzxIpcFrames, encodeVzxIpcFrame } from './runner/frames.ts';
import type { VzxRunnerConfig } from './runner/runner-config.ts';
import { hostPreparationStandIn, programImage, runnerStandIn } from './test/stand-ins.ts';
import { VzxWindowsBackend } from './windows-backend.ts';

const refuse = (request: AccessRequest) => denyDecision(request, 'No', 'user');

function setUp({ status = {}, decide = refuse, arch = 'x64' } = {}) {
  const context = createTestHome('win32');
  const directory = temporaryDirectory();
  const hooks = ['hook-x64.dll', 'hook-x86.dll', 'injector-x64.exe', 'injector-x86.exe'];
  const resource = writeFiles(directory, {
    ...Object.fromEntries(hooks.map((name) => [`vzx-${name}`, ''])),
    'vzx-runner.exe': runnerStandIn,
    'vzx-host-prep.exe': hostPreparationStandIn,
    'vzx-cli-launcher.exe': String.raw`#!/bin/sh${'\n'}printf '\0\0\0\0\52\0\0\0' >&3`,
    'status.json': JSON.stringify({ backend: 'restricted-user', ready: true, ...status }),
    'tools/tool.exe': programImage,
    'tools/tool.dll': '',
    'browser.exe': '',
  });
  const asked: AccessRequest[] = [];
  const backend = new VzxWindowsBackend({
    platform: 'win32',
    arch,
    env: { PATH: resource('tools') },
    home: context.home,
    findResource: resource,
    getAgentHome: () => context.inHome('.app'),
    prepareBash: async () => '/usr/bin/bash',
    readSettings: () => ({ runtimePaths: [], usesNewHook: false, protectsDeletion: true }),
    getSettingsGeneration: () => 1,
    requestAccess: async (request) => {
      asked.push(request);
      return decide(request);
    },
    isHostProgram: (file) => file === resource('browser.exe'),
    expiryGraceMs: 1,
    log: createCategoryLogger('Test'),
  });
  const read = (name: string): string =>
    existsSync(resource(name)) ? readFileSync(resource(name), 'utf8') : '';
  const readRecord = () =>
    JSON.parse(read('record.json')) as { config: VzxRunnerConfig; answers: object[]; env: object };
  const put = (name: string, value: unknown = '') =>
    writeFiles(directory, { [name]: JSON.stringify(value) });
  return { ...context, backend, resource, asked, read, readRecord, put };
}

function access(path: string, overrides?: object) {
  return {
    type: 'access_request',
    requestId: path,
    api: 'CreateFileW',
    operation: 'read',
    objectType: 'file',
    path,
    ...overrides,
  };
}

test("the runner gets the policy and the command's variables, but does not run with them", async () => {
  const { backend, createRequest, readRecord, readOutput, inHome, workspace } = setUp();
  const env = { NOTE: 'a=b', vzx_file_delete_protection: '0' };
  const request = createRequest('echo "$NOTE$vzx_file_delete_protection"; exit 4', {
    env,
    managedNetwork: { port: 4000 },
  });
  expect(await backend.runBash(request)).toMatchObject({ exitCode: 4 });
  expect(readOutput()).toBe('a=b\n');
  const { config, env: runnerEnv } = readRecord();
  expect(config).toMatchObject({
    executionId: 'run_1',
    process: { cwd: workspace, timeout: 0, managedCancellation: true },
    filesystem: { readwritePaths: [workspace, request.stateDirectory] },
    network: { defaultPolicy: 'block', allowLocalNetwork: false },
  });
  expect(config.filesystem.deniedPaths).toEqual(
    expect.arrayContaining([inHome('.app/database'), inHome('.ssh')]),
  );
  expect(config.filesystem.deniedPaths).not.toContain(inHome('.app'));
  expect(config.filesystem.readonlyPaths).toContain(inHome('.app/task/.git'));
  expect(runnerEnv).toMatchObject({
    PATH: String.raw`C:\Windows\System32;C:\Windows`,
    VZX_FILE_DELETE_PROTECTION: '1',
    VZX_LOOPBACK_PORTS: '4000',
    VZX_SAFE_DELETE_EXEMPT_PATHS: JSON.stringify([`${request.stateDirectory}/tmp`]),
  });
  expect(runnerEnv).not.toHaveProperty('NOTE');
});

test('hook requests are settled by the rules or the broker, and the blocking one is reported', async () => {
  const decide = (request: AccessRequest) =>
    request.sensitiveRead ? refuse(request) : allowDecision(request, 'user');
  const { backend, createRequest, readRecord, readOutput, inHome, resource, put, asked } = setUp({
    decide,
  });
  symlinkSync(inHome('.ssh'), inHome('.app/task/link'));
  const start = (name: string) => ({
    type: 'process_request',
    requestId: name,
    imagePath: resource(name),
    commandLine: name,
  });
  put('frames.json', [
    start('tools/tool.exe'),
    access(resource('tools/tool.dll')),
    start('browser.exe'),
    access('/missing-entry'),
    access(String.raw`\\server\share`),
    access(inHome('Documents/report.txt')),
    access(inHome('Documents/new'), {
      api: 'CreateDirectoryW',
      operation: 'create',
      objectType: 'directory',
    }),
    access('link/id'),
  ]);
  expect(await backend.runBash(createRequest('exit 1'))).toMatchObject({
    blockedAccessDecision: { decision: 'deny' },
  });
  expect(readRecord().answers).toMatchObject([
    { decision: 'allow', image: { kind: 'host_path' } },
    { decision: 'allow' },
    { type: 'host_program_started', pid: 42 },
    { decision: 'deny', resolution: 'not_found' },
    { decision: 'deny' },
    { decision: 'allow', objectType: 'directory' },
    { decision: 'allow', resolution: 'host_create_directory' },
    { decision: 'deny' },
  ]);
  expect(asked.map(({ path }) => path)).toEqual(
    ['Documents', 'Documents/new', '.ssh/id'].map(inHome),
  );
  expect(existsSync(inHome('Documents/new'))).toBe(true);
  expect(readOutput()).toContain('[Sandbox] Access was refused: read link/id');
});

test('a runner that goes on after an unanswered request is killed', async () => {
  const { backend, createRequest, inHome, put } = setUp({
    decide: (request) => denyDecision(request, 'Late', 'timeout'),
  });
  put('frames.json', [access(inHome('.ssh/id'))]);
  put('hangs');
  expect(await backend.runBash(createRequest('true'))).toMatchObject({
    exitCode: null,
    accessRequestExpired: true,
  });
});

test('a malformed frame ends the execution', async () => {
  const { backend, createRequest, put, readOutput } = setUp();
  put('frames.json', [{ type: 'access_request' }]);
  await expect(backend.runBash(createRequest('echo ran'))).rejects.toThrow('requestId');
  expect(readOutput()).toBe('');
});

test('after a failed log-on the host is repaired and checked, and the command runs once', async () => {
  const { backend, createRequest, put, read, readOutput, inHome } = setUp();
  put('logon-fails');
  expect(await backend.runBash(createRequest('echo ran'))).toMatchObject({ exitCode: 0 });
  expect([read('calls'), readOutput()]).toEqual(['repair-host-prep --no-elevation\n', 'ran\n']);
  expect(readdirSync(inHome('.app/vzx'))).toEqual([]);
  put('frames.json', [access(inHome('.ssh/id'))]);
  await expect(backend.repairHost({ allowElevation: false, fault: 'logon' })).rejects.toThrow(
    'verification failed',
  );
});

test.each([
  { status: {}, allowElevation: false, calls: '', error: 'Approve administrator permission once' },
  { status: {}, allowElevation: true, calls: 'install-host-prep \n' },
  {
    status: { privilegeState: 'elevated' },
    allowElevation: false,
    calls: 'install-host-prep --no-elevation\n',
  },
  {
    status: { failure: { kind: 'blocked' }, preparationError: 'Forbidden' },
    allowElevation: true,
    calls: '',
    error: 'Forbidden',
  },
  {
    status: { failure: { kind: 'setup-version' } },
    allowElevation: false,
    calls: '',
    error: 'metadata is incompatible',
  },
])(
  'preparation with $status and elevation $allowElevation',
  async ({ status, allowElevation, calls, error }) => {
    const { backend, read } = setUp({
      status: { ready: false, requiresElevation: true, ...status },
    });
    const outcome = await backend.prepareHost({ allowElevation }).then(() => 'ready', String);
    expect(outcome).toContain(error ?? 'ready');
    expect(read('calls')).toBe(calls);
  },
);

test('preparations share a run only if they ask for the same elevation', async () => {
  const { backend, read, put } = setUp({
    status: { ready: false, requiresElevation: true, privilegeState: 'elevated' },
  });
  put('install-fails');
  const runs = [false, false, true].map((allowElevation) =>
    backend.prepareHost({ allowElevation }).catch(String),
  );
  expect(new Set(await Promise.all(runs))).toEqual(
    new Set(['Error: Sandbox host preparation failed: exitCode=1, signal=none']),
  );
  expect(read('calls')).toBe('install-host-prep --no-elevation\ninstall-host-prep \n');
});

test('the backend names the programs that it lacks', async () => {
  const { backend, resource } = setUp({ arch: 'arm64' });
  rmSync(resource('vzx-runner.exe'));
  await expect(backend.prepareHost()).rejects.toThrow(
    'vzx-runner.exe, vzx-hook-arm64.dll, vzx-injector-arm64.exe',
  );
  expect(setUp({ arch: 'ia32' }).backend.getUnavailableReason()).toContain('not supported');
});

test('frames, markers and output survive being cut or malformed', () => {
  const frame = encodeVzxIpcFrame({ text: '文' });
  expect(decodeVzxIpcFrames(Buffer.concat([frame, frame.subarray(0, 3)]))).toEqual({
    frames: [{ text: '文' }],
    remainder: frame.subarray(0, 3),
  });
  expect(() => decodeVzxIpcFrames(Buffer.alloc(4))).toThrow('Invalid sandbox IPC frame length: 0');

  const at = writeFiles(temporaryDirectory(), {
    a: '{"phase":"command","commandExitCode":256}',
    b: '{"phase":"startup"}',
  });
  expect(['a', 'b', 'c'].map(at).map(readVzxTimeoutMarker)).toEqual([
    { phase: 'command' },
    undefined,
    undefined,
  ]);

  const state = { stdout: '', stderr: '', pendingClixml: { stdout: '', stderr: '' } };
  for (const chunk of ['error\n#< CLIXML\n<Objs V="1"><Obj S="progress"><MS>', '5%</MS></Obj>']) {
    appendVzxAttemptOutput(state, chunk, 'stderr');
  }
  expect(flushVzxAttemptOutput(state)).toEqual({ stdout: '', stderr: 'error\n' });
});

test('the blocking access is the denial with the most evidence', () => {
  const denied = (operation: 'read' | 'delete', path: string) => ({
    operation,
    path,
    result: 'denied',
  });
  const events = [
    denied('read', String.raw`\??\C:\A`),
    denied('delete', 'b'),
    denied('delete', 'c'),
    denied('read', 'x'),
  ];
  expect(selectVzxBlockedAccess(events, 'cannot open c:/a', new Set())?.path).toBe('c');
  expect(selectVzxBlockedAccess(events.toSpliced(2, 1), 'C:/a', new Set())).toBe(events[0]);
  expect(selectVzxBlockedAccess(events.slice(3), '', new Set())).toBeUndefined();
});
