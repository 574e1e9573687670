import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { QuitSequence } from '#main/lib/system/lifecycle/quit-sequence.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { EnvironmentRelauncher } from './relaunch.ts';

function setUp({ content = '', platform = 'linux', doesWindowClose = true }) {
  const file = path.join(temporaryDirectory(), '.env');
  if (content) writeFileSync(file, content, { mode: 0o640 });
  const steps: string[] = [];
  const environment: NodeJS.ProcessEnv = { DOVRI_ENV: 'staging' };
  const quit = new QuitSequence({
    windows: () => [
      {
        id: 1,
        page: { id: 1 },
        isVisible: true,
        getState: async () => 'normal' as const,
        close: async () => doesWindowClose,
      },
    ],
    services: { isShuttingDown: false, async shutDown() {} },
    exit: async () => void steps.push('exit'),
    log: silentLogger,
  });
  const relauncher = new EnvironmentRelauncher({
    quit,
    platform,
    environment,
    requestRelaunch: () => steps.push('relaunch'),
    focusWindow: async () => void steps.push('focus'),
    deviceFile: { path: file, invalidate() {} },
    log: silentLogger,
  });
  return { file, steps, environment, relauncher };
}

it.each([
  ['linux', ['relaunch', 'exit']],
  ['openharmony', ['focus', 'relaunch']],
])('rewrites only its own lines and restarts on %s', async (platform, expected) => {
  const content = '# note\r\nexport DOVRI_ENV = test\r\nDOVRI_ENV=test\r\nA=1';
  const { file, steps, environment, relauncher } = setUp({ content, platform });
  await relauncher.switchDeploymentEnvironmentAndRestart('dev', ' https://dev.test/ ');
  expect(readFileSync(file, 'utf8')).toBe(
    '# note\r\nDOVRI_ENV=dev\r\nA=1\r\nNUVIKWORK_DEVELOPMENT_BASE_URL=https://dev.test\r\n',
  );
  expect(statSync(file).mode & 0o777).toBe(0o640);
  expect(environment.DOVRI_ENV).toBe('dev');
  await eventually(() => steps).toEqual(expected);
});

it('changes nothing for an invalid origin or a cancelled restart', async () => {
  const { file, steps, environment, relauncher } = setUp({ doesWindowClose: false });
  const insecure = relauncher.switchDeploymentEnvironmentAndRestart('dev', 'http://dev.test');
  await expect(insecure).rejects.toThrow('must use HTTPS');
  expect(existsSync(file)).toBe(false);

  await relauncher.switchDeploymentEnvironmentAndRestart('dev', 'https://dev.test');
  expect(existsSync(file)).toBe(true);
  await eventually(() => existsSync(file)).toBe(false);
  expect(environment).toEqual({ DOVRI_ENV: 'staging' });
  expect(steps).toEqual([]);
});
