import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import {
  type ReflectionBody,
  reflectionBodySchema,
  type ReflectionReceipt,
  reflectionReceiptSchema,
} from '#shared/memory/cloud-records.ts';
import type { CloudMemoryClient } from '../client/cloud-memory-client.ts';
import { CloudMemoryError, isOutcomeUnknown } from '../errors.ts';
import type { CloudOperation } from '../replica/operations.ts';
import type { CloudMemorySnapshotStore } from '../replica/snapshot-store.ts';

/** Changes to the core files that were worked out for one state of them. */
export interface ReflectionPlan extends ReflectionBody {
  datasetId: string;
  coreETag: string;
}

export interface ReflectionOutcome {
  /** "synced" once the local copy has the changes, else "pending". */
  replica: 'synced' | 'pending';
  receipt: ReflectionReceipt;
}

export interface ResumeContext {
  /** Throws if the plan must not be sent any more. */
  assertAllowed?: () => void;
}

interface Deps {
  client: Pick<CloudMemoryClient, 'write'>;
  store: CloudMemorySnapshotStore;
  lifetime: AbortSignal;
  /** Brings the local copy up to date. */
  refresh: () => Promise<unknown>;
}

const maxBodyBytes = 512 * 1024;

/** Sends each plan once, also if the application ends in between. */
export class ReflectionCommits {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async commit(
    plan: ReflectionPlan,
    key: string,
    context?: ResumeContext,
  ): Promise<ReflectionOutcome> {
    const { store } = this.#deps;
    const operationKey = reflectionKey(key);
    const inputHash = canonicalJsonDigest(plan);
    const known = store.operation(operationKey);
    if (known && known.inputHash !== inputHash) throw conflict('IDEMPOTENCY_CONFLICT');
    const pending = this.pending();
    if (pending && pending.key !== operationKey) throw new CloudMemoryError('REFLECTION_PENDING');
    if (!known) await this.savePlan(operationKey, inputHash, plan);
    if (known?.result && !known.reflection.receipt) {
      throw conflict(known.result.error ?? 'REFLECTION_ALREADY_FINISHED');
    }
    return this.resume(operationKey, context);
  }

  async savePlan(operationKey: string, inputHash: string, plan: ReflectionPlan): Promise<void> {
    const body = reflectionBodySchema.parse(plan);
    if (Buffer.byteLength(JSON.stringify(body)) > maxBodyBytes) {
      throw new CloudMemoryError('REFLECTION_TOO_LARGE', { status: 400 });
    }
    await this.#deps.store.saveOperation(operationKey, {
      inputHash,
      reflection: {
        datasetId: plan.datasetId,
        plan: {
          method: 'POST',
          path: '/v1/memories/reflection',
          headers: { 'Idempotency-Key': operationKey, 'If-Core-Match': plan.coreETag },
          json: body,
        },
      },
    });
  }

  /** Makes an import that the service has rejected as invalid runnable again. */
  async rearm(plan: ReflectionPlan, key: string): Promise<void> {
    const operationKey = reflectionKey(key);
    const known = this.#deps.store.operation(operationKey);
    const isRejected =
      known?.result?.outcome === 'rejected' &&
      known.result.error === 'INVALID_ARGUMENT' &&
      !known.reflection.receipt;
    if (!plan.migration_sources || !isRejected) return;
    const inputHash = canonicalJsonDigest(plan);
    if (known.inputHash !== inputHash) throw conflict('IDEMPOTENCY_CONFLICT');
    await this.savePlan(operationKey, inputHash, plan);
  }

  pending(): { key: string; operation: CloudOperation } | undefined {
    return this.#deps.store.findReflection(({ result }) => !result);
  }

  /** Sends a saved plan unless the service has accepted it already, and then updates the local copy. */
  async resume(operationKey: string, context: ResumeContext = {}): Promise<ReflectionOutcome> {
    const { client, store, lifetime, refresh } = this.#deps;
    let operation = store.operation(operationKey);
    if (!operation) throw new CloudMemoryError('REFLECTION_MISSING');
    let { receipt } = operation.reflection;
    if (!receipt) {
      context.assertAllowed?.();
      try {
        const answer = await client.write(operation.reflection.plan, lifetime);
        receipt = reflectionReceiptSchema.parse(answer);
      } catch (error) {
        await this.#saveRejection(operationKey, operation, error);
        throw error;
      }
      operation = { ...operation, reflection: { ...operation.reflection, receipt } };
      await store.saveOperation(operationKey, operation);
    }
    if (!operation.result) {
      await store.markDirty();
      const result = { success: true, outcome: 'applied' };
      await store.saveOperation(operationKey, { ...operation, result });
    }
    try {
      await refresh();
      return { replica: 'synced', receipt };
    } catch (error) {
      lifetime.throwIfAborted();
      if (!isOutcomeUnknown(error)) throw error;
      return { replica: 'pending', receipt };
    }
  }

  /** A refusal is final; after anything else the same request is sent again later. */
  async #saveRejection(key: string, operation: CloudOperation, error: unknown): Promise<void> {
    const status = error instanceof CloudMemoryError ? (error.status ?? 0) : 0;
    if (status < 400 || status >= 500 || status === 401 || status === 429) return;
    const { code } = error as CloudMemoryError;
    const result = { success: false, outcome: 'rejected', error: code };
    await this.#deps.store.saveOperation(key, { ...operation, result });
  }
}

function reflectionKey(key: string): string {
  return `reflection_${canonicalJsonDigest(key)}`;
}

function conflict(code: string): CloudMemoryError {
  return new CloudMemoryError(code, { status: 409 });
}
