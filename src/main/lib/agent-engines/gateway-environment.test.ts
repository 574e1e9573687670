import { expect, onTestFinished, test, vi } from 'vitest';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { silentLogger } from '#shared/logger.ts';
import { buildNuvikWorkGatewayEnv, withGatewayEnvironment } from './gateway-environment.ts';

test('commands can ask the services, and the model never reads the token', async () => {
  let ensureFreshAccessToken = async (): Promise<string | null> => 'short-lived';
  const run = withGatewayEnvironment(runPlainShellCommand, () =>
    buildNuvikWorkGatewayEnv({
      resolveBaseUrl: () => 'https://api.test',
      tokens: { ensureFreshAccessToken: () => ensureFreshAccessToken() },
      log: silentLogger,
    }),
  );
  const outputOf = async (command: string): Promise<string> => {
    let output = '';
    const { signal } = new AbortController();
    await run({ command, cwd: '/', signal, onOutput: (text) => (output += text) });
    return output.trim();
  };
  const print = 'echo "$NUVIKWORK_BASE_URL ${#NUVIKWORK_TOKEN} $NUVIKWORK_TOKEN"';
  expect(await outputOf(print)).toBe('https://api.test 11 $NUVIKWORK_TOKEN');
  const inPieces = 'printf "a ${NUVIKWORK_TOKEN%lived}"; sleep 0.2; printf "lived, short"';
  expect(await outputOf(inPieces)).toBe('a $NUVIKWORK_TOKEN, short');
  ensureFreshAccessToken = () => Promise.reject(new Error('No network'));
  expect(await outputOf(print)).toBe('https://api.test 0');
});

test('a command starts without a token if the account service is silent, and a stop need not wait for it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const build = () =>
    buildNuvikWorkGatewayEnv({
      resolveBaseUrl: () => 'https://api.test',
      tokens: { ensureFreshAccessToken: () => new Promise(() => {}) },
      log: silentLogger,
    });
  const environment = build();
  await vi.runAllTimersAsync();
  expect(await Promise.race([environment, Promise.resolve('still waiting')])).toMatchObject({
    NUVIKWORK_TOKEN: '',
  });
  vi.useRealTimers();

  const stop = new AbortController();
  const run = withGatewayEnvironment(runPlainShellCommand, build);
  const running = run({ command: 'true', cwd: '/', signal: stop.signal, onOutput() {} });
  stop.abort(new Error('Stopped'));
  const waiting = new Promise((resolve) => setImmediate(resolve, 'still waiting'));
  await expect(Promise.race([running, waiting])).rejects.toThrow('Stopped');
});
