import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { firstText } from '../registry/tool-results.ts';
import { PackageCache } from './package-cache.ts';
import { createPackageSource } from './package-source.ts';
import { createEnvironmentPackageTool } from './package-tool.ts';

const listed = {
  dependency: 'node',
  platform: 'linux',
  arch: 'x64',
  version: '22.1.0',
  fileName: 'node.tgz',
  sizeBytes: 3,
  sha256: sha256Hex('abc'),
  downloadUrl: 'https://mirror.example/files/node.tgz',
};

function setUp(mirror: string | undefined) {
  const sent: string[] = [];
  const fetch = async (input: RequestInfo | URL): Promise<Response> => {
    const address = new Request(input).url;
    sent.push(address);
    return address === listed.downloadUrl
      ? new Response('abc')
      : Response.json({ package: listed });
  };
  const services = {
    getOffer: async () => ({ hasPackages: false }),
    findPackage: async () => null,
  };
  const directory = temporaryDirectory();
  const tool = createEnvironmentPackageTool({
    ...createPackageSource({ services, getMirrorUrl: () => mirror, fetch }),
    cache: new PackageCache({ getDirectory: () => directory, fetch, now: Date.now, log }),
    machine: { platform: 'linux', arch: 'x64' },
  });
  const call = { cwd: temporaryDirectory(), signal: new AbortController().signal, visibility: {} };
  const run = (): Promise<string> =>
    runWithTestIdentity(async () =>
      firstText(await callTool(tool, { dependency: 'NodeJS' }, call as unknown as HostToolCall)),
    );
  return { sent, run, isOffered: () => tool.isVisible!({} as never) };
}

test("the agent gets a package from the organisation's mirror", async () => {
  const { sent, run, isOffered } = setUp('https://mirror.example/runtimes/');
  expect(await isOffered()).toBe(true);
  const { path, version } = JSON.parse(await run());
  expect([readFileSync(path, 'utf8'), version]).toEqual(['abc', '22.1.0']);
  const query = 'dependency=node&platform=linux&arch=x64';
  expect(sent).toEqual([`https://mirror.example/runtimes/packages?${query}`, listed.downloadUrl]);
});

test.each([
  ['without HTTPS', 'http://mirror.example', 'must use HTTPS'],
  ['that does not exist', undefined, '{"found":false}'],
])('a mirror %s offers nothing', async (_name, mirror, answer) => {
  const { sent, run, isOffered } = setUp(mirror);
  expect(await isOffered()).toBe(false);
  expect(await run()).toContain(answer);
  expect(sent).toEqual([]);
});
