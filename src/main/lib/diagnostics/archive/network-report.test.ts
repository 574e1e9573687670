import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  collectLocalRouteTable,
  extractNetworkAttemptsFromLogContent,
  getRegionCacheDiagnosticsSummary,
  getReportEnvVars,
} from './network-report.ts';
import { versionsFileName, writeVersionsFile } from './versions-file.ts';

it('tells which proxy variables are set, but not their values', () => {
  const environment = {
    https_proxy: 'http://me:secret@proxy.example',
    ALL_PROXY: '',
    no_proxy: 'localhost,internal.example',
    DEVIZOVEV_NETWORK_RUNTIME_DISABLED: 'true',
  };
  const report = getReportEnvVars(environment);
  expect(report).toMatchObject({
    HTTPS_PROXY: true,
    HTTP_PROXY: false,
    ALL_PROXY: false,
    NO_PROXY: { present: true, rule_count: 2, contains_loopback: true },
    DEVIZOVEV_NETWORK_RUNTIME_DISABLED: false,
  });
  expect(JSON.stringify(report)).not.toMatch(/secret|example/);
});

it('summarises the answer of the region service', async () => {
  const file = path.join(temporaryDirectory(), 'region.json');
  const read = (): ReturnType<typeof getRegionCacheDiagnosticsSummary> =>
    getRegionCacheDiagnosticsSummary(file);
  expect([await read(), await getRegionCacheDiagnosticsSummary(undefined)]).toEqual([null, null]);
  writeFileSync(file, '{');
  expect(await read()).toBeNull();
  const fallbackIpMap = { 'a.example': ['1.2.3.4'], 'b.example': '1.2.3.4' };
  const endpoint = 'https://me:secret@a.example/v1?token=x';
  writeFileSync(file, JSON.stringify({ endpoint, updatedAt: '1', fallbackIpMap }));
  expect(await read()).toEqual({
    endpoint: 'https://***@a.example/v1?token=***',
    fallbackDomains: [
      { domain: 'a.example', ipCount: 1, ips: ['1.2.3.4'] },
      { domain: 'b.example', ipCount: 0, ips: [] },
    ],
  });
});

it.each([
  ['linux', ['ip route show table all', 'ip -6 route show table all'], 1],
  ['darwin', ['netstat -rn', 'route -n get default'], 2],
  ['win32', ['route PRINT'], 1],
  ['openharmony', [], 0],
])('reads the routes on %s, even if a command fails', async (platform, commands, successCount) => {
  const runProgram: RunProgram = async (_file, args) => ({
    exitCode: args.includes('-6') ? null : 0,
    stdout: 'default via 10.0.0.1',
    stderr: args.includes('-6') ? 'ENOENT' : '',
    timedOut: false,
    truncated: args.includes('-6'),
  });
  const result = await collectLocalRouteTable({ platform, runProgram });
  expect(result.commands.map(({ command }) => command)).toEqual(commands);
  const commandCount = commands.length;
  expect(result.summary).toEqual({
    commandCount,
    successCount,
    failureCount: commandCount - successCount,
  });
  expect(result.truncated).toBe(platform === 'linux');
});

it('finds the last requests in a log', () => {
  const lines = Array.from({ length: 300 }, (_, n) => `12:00 [INFO] [network-attempt] {"n":${n}}`);
  const text = [...lines, '[network-attempt] none', '{"n":1}', '[network-attempt] {"n":'].join(
    '\r\n',
  );
  const attempts = extractNetworkAttemptsFromLogContent(text);
  expect([attempts.length, attempts[0], attempts.at(-1)]).toEqual([200, { n: 100 }, { n: 299 }]);
});

it('writes down the installed versions', async () => {
  const userData = path.join(temporaryDirectory(), 'new');
  const vmVersionFile = path.join(path.dirname(userData), 'VERSION');
  writeFileSync(vmVersionFile, '1.2.3\n');
  const getInstallType = (): string => 'user';
  await writeVersionsFile('2.0.0', '3.0.0', 'a', 'b', {
    userData,
    vmVersionFile,
    getInstallType,
    listProcessors: () => [],
  });
  expect(JSON.parse(readFileSync(path.join(userData, versionsFileName), 'utf8'))).toMatchObject({
    sdk: '2.0.0',
    sdkCommit: 'a',
    cli: '3.0.0',
    cliCommit: 'b',
    vm: '1.2.3',
    cpuModel: 'unknown',
    installType: 'user',
  });
});
