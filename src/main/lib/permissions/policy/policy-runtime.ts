import type { ShellDialect } from './command-matching.ts';
import { createPolicyEngine, isGlue } from './policy-engine.ts';
import type { PolicyRequest, PolicyVerdict } from './policy-rules.ts';

export interface LoadedPolicy {
  rules: readonly object[];
  judge(input: PolicyRequest): PolicyVerdict;
  close(): void;
}

export interface PolicyRuntime {
  load(source: string, options?: { deadlineMs?: number }): LoadedPolicy;
  dispose(): void;
}

const defaultDeadlineMs = 2000;

/** Creates the owner of an engine's compiled policies. */
export function createPolicyRuntime({
  shellDialect = 'posix',
  binding = createPolicyEngine(),
}: { shellDialect?: ShellDialect; binding?: unknown } = {}): PolicyRuntime {
  if (!isGlue(binding)) throw new Error('The policy engine binding is incomplete');
  const handles = new Set<number>();
  let isDisposed = false;
  const drop = (handle: number): void => {
    if (handles.delete(handle)) binding.drop_policy(handle);
  };
  return {
    load(source, { deadlineMs = defaultDeadlineMs } = {}) {
      if (isDisposed) throw new Error('策略运行时已释放');
      if (source.trim() === '') throw new Error('策略源码不能为空');
      if (!Number.isFinite(deadlineMs) || deadlineMs <= 0) throw new Error('deadlineMs 必须为正数');
      const { handle, rules }: { handle: number; rules: object[] } = JSON.parse(
        binding.load_policy(source, deadlineMs),
      );
      handles.add(handle);
      return {
        rules: rules.map((rule) => Object.freeze(rule)),
        judge(input) {
          if (!handles.has(handle)) throw new Error('策略已释放，不能继续判断');
          return JSON.parse(binding.judge_policy(handle, JSON.stringify(input), shellDialect));
        },
        close: () => drop(handle),
      };
    },
    dispose() {
      isDisposed = true;
      for (const handle of handles) drop(handle);
    },
  };
}
