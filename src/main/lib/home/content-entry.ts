import type * as z from 'zod';
import { OPERATION_NAMESPACE } from '#main/lib/config/gates/catalogue.ts';
import { addGateFeature, registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

const log = createCategoryLogger('OperationalContent');

interface ContentEntryDefinition<Value> {
  key: string;
  schema: z.ZodType<Value>;
  messages: { cleared: string; invalid: string; updated: string };
  /** Returns the fields to log with a new value. */
  describe: (value: Value) => Record<string, unknown>;
  /** Takes the place of a missing or invalid value, which otherwise gives null and changes nothing. */
  fallback?: Value;
}

/** Holds one value of operational content for the signed-in identity. */
export interface ContentEntry<Value> {
  get: () => Value | null;
  onChange: (listener: (value: Value | null) => void) => Dispose;
  /** Follows the service from now on. Further calls change nothing. */
  register: () => void;
}

export function defineContentEntry<Value>(
  definition: ContentEntryDefinition<Value>,
): ContentEntry<Value> {
  const { key, schema, messages, describe, fallback = null } = definition;
  const changes = new Emitter<Value | null>();
  let current: Value | null = fallback;
  let isRegistered = false;
  const set = (value: Value | null): void => {
    current = value;
    changes.emit(value);
  };
  const clear = (): void => {
    if (current === fallback) return;
    set(fallback);
    log.info(messages.cleared);
  };
  const accept = (value: unknown): void => {
    if (value === null) return clear();
    const { data, error } = schema.safeParse(value);
    if (error) {
      log.warn(messages.invalid, { issues: describeIssues(error) });
      if (fallback !== null) set(fallback);
      return;
    }
    set(data);
    log.info(messages.updated, describe(data));
  };
  return {
    get: () => current,
    onChange: changes.on,
    register() {
      if (isRegistered) return;
      isRegistered = true;
      followContentKey(key, accept, clear);
    },
  };
}

/** Delivers each value of a key, and null for a missing one. `reset` runs when the account changes. */
export function followContentKey(
  key: string,
  accept: (value: unknown) => void,
  reset: () => void,
  namespace = OPERATION_NAMESPACE,
): void {
  addGateFeature((scope) => {
    if (!scope) return;
    registerFeatureGate({
      namespace,
      key,
      dispatchDeletedAsNull: true,
      onChange(value, context) {
        if (context.isCurrent()) accept(value);
      },
      onReset: reset,
    });
  });
}

export function describeIssues({ issues }: z.ZodError): string[] {
  return issues.map(({ path, message }) => `${path.join('.') || '<root>'}: ${message}`);
}
