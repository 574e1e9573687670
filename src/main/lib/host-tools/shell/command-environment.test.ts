import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import {
  applyHostRuntimeContext,
  buildCaseInsensitiveShellUnset,
  prepareCommandExecutionEnvironment,
} from './command-environment.ts';

type Environment = Record<string, string>;

const hook = 'NUVIKWORK_EXECUTION_HOOK_URL';
const safety = 'DOVRI_MODEL_SAFETY_TAG';

test.for<[Environment, Environment, Environment]>([
  [
    { A: '1' },
    { A: '2', nuvikwork_model_proxy_target: 'x', 'BASH_FUNC_rm%%': 'x', Dovri_Pat: 'x' },
    { A: '2' },
  ],
  [{ [hook]: '' }, { [hook]: 'mine' }, { [hook]: '' }],
  [{ [safety]: 'other' }, { [hook]: 'mine', [safety]: 'enterprise-safety' }, {}],
  [{ [safety]: 'enterprise-safety' }, { [safety]: 'none' }, { [safety]: 'enterprise-safety' }],
  [{ NK_OHOS_TOOLS_PROTOCOL_VERSION: '1' }, { BASH_ENV: 'mine' }, {}],
  [
    { NK_OHOS_TOOLS_PROTOCOL_VERSION: '1', NK_OHOS_TOOLS_ORIGINAL_BASH_ENV: 'old' },
    {},
    { BASH_ENV: 'old' },
  ],
])("the host's variables win: %j with %j", ([base, overrides, expected]) => {
  expect(prepareCommandExecutionEnvironment(base, overrides)).toEqual(expected);
});

test('the prelude unsets a name in any letter case', () => {
  const env = { PATH: process.env.PATH, NK_TAG: '1', nk_Tag: '2', NK_TAGS: '3' };
  const output = execFileSync(
    'bash',
    ['--norc', '-c', `${buildCaseInsensitiveShellUnset(['NK_TAG'])}; env`],
    { env },
  );
  expect(String(output).match(/^_*nk_.*/gim)).toEqual(['NK_TAGS=3']);
  expect(() => buildCaseInsensitiveShellUnset(['A; rm'])).toThrow('Invalid');
});

test("an engine's environment takes the host's values, unless the context is stale", () => {
  const context = {
    reservedEnvKeys: ['KEY'],
    reservedEnvPrefixes: ['NK_'],
    protectedEnv: { OWN: 'host' },
    assertCurrent() {},
  };
  expect(applyHostRuntimeContext({ key: '1', nk_a: '2', own: '3', A: '4' }, context)).toEqual({
    A: '4',
    OWN: 'host',
  });
  const assertCurrent = (): void => AbortSignal.abort(new Error('Stale')).throwIfAborted();
  expect(() => applyHostRuntimeContext({}, { ...context, assertCurrent })).toThrow('Stale');
});
