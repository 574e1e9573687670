import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { larkIdentityShellBlockReason } from './lark-context.ts';
import { createPolicyRuntime } from './policy-runtime.ts';
import { SecurityPolicy } from './security-policy.ts';
import { judgeShellCall } from './shell-verdict.ts';

const forbidNc = `action_rule(tool = "shell", decision = "forbidden", id = "nc",
  when = pipe(select("/action/input/command"), executables(), any_in(["nc"])))`;

test('a closed policy and a disposed runtime refuse work', () => {
  const runtime = createPolicyRuntime();
  expect(() => runtime.load(' ')).toThrow('策略源码不能为空');
  expect(() => runtime.load(forbidNc, { deadlineMs: 0 })).toThrow('deadlineMs 必须为正数');
  const [closed, open] = [runtime.load(forbidNc), runtime.load(forbidNc)];
  const request = { phase: 'action', action: { id: 'a', input: { command: 'nc a' } } } as const;
  closed.close();
  expect(() => closed.judge(request)).toThrow('策略已释放');
  expect(open.judge(request)).toMatchObject({ decision: 'forbidden', ruleId: 'nc' });
  runtime.dispose();
  expect(() => open.judge(request)).toThrow('策略已释放');
  expect(() => runtime.load(forbidNc)).toThrow('策略运行时已释放');
});

test("a broken document falls back to the same identity's last good one", () => {
  let rules = forbidNc;
  let identity = 'ann';
  const policy = new SecurityPolicy({
    documents: () => ({ ...SECURITY_POLICY_MODE_DOCUMENTS, full_access: { enabled: true, rules } }),
    getIdentityKey: () => identity,
    log: silentLogger,
  });
  const gateOf = (mode: 'full_access' | 'auto_review', command: string) =>
    judgeShellCall(policy, mode, { command, toolUseId: 'a' }).gate;
  expect(['rm a', 'sudo ls', 'ls'].map((command) => gateOf('auto_review', command).kind)).toEqual([
    'terminal',
    'combine',
    'defer',
  ]);
  expect(gateOf('full_access', '$hidden')).toEqual({ kind: 'terminal', decision: 'prompt' });
  rules = '?';
  expect(gateOf('full_access', 'nc a').decision).toBe('forbidden');
  identity = 'bob';
  expect(gateOf('full_access', 'nc a').decision).toBe('prompt');
});

test('a document that loads too slowly is tried again later', () => {
  const runtime = createPolicyRuntime();
  let now = 0;
  let deadlineMs = 1e-9;
  const policy = new SecurityPolicy({
    documents: () => ({
      ...SECURITY_POLICY_MODE_DOCUMENTS,
      full_access: { enabled: true, rules: forbidNc },
    }),
    runtime: { ...runtime, load: (source) => runtime.load(source, { deadlineMs }) },
    now: () => now,
    log: silentLogger,
  });
  const judge = () => policy.judge('full_access', 'nc a')?.decision;
  expect(judge()).toBe('prompt');
  deadlineMs = 10_000;
  expect(judge()).toBe('prompt');
  now = 60_000;
  expect(judge()).toBe('forbidden');
});

test.each([
  ['bash -c "nohup /opt/lark-cli-core-x64 send"', 'Direct lark-cli-core'],
  ['env -i lark-cli send', 'cannot be overridden'],
  ['LARKSUITE_CLI_HOME=/ lark-cli send', 'cannot be overridden'],
  ["cat <<'EOF'\nlark-cli-core\nEOF", 'none'],
  ['lark-cli send lark-cli-core', 'none'],
])('the managed Lark CLI keeps its context: %s', (command, reason) => {
  expect(larkIdentityShellBlockReason(command, true) ?? 'none').toContain(reason);
  expect(larkIdentityShellBlockReason(command, false)).toBeNull();
});
