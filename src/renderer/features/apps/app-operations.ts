import { useQueryClient } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { AppOperation, AppOperationType } from '#shared/apps/installed-apps.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';

const pollIntervalMs = 300;

/** What is being done with an application, or how the last operation ended. */
export interface AppOperationRecord {
  readonly operation: AppOperationType;
  readonly phase: 'running' | 'done' | 'error';
  readonly warnings: readonly string[];
  /** Why the operation has failed. */
  readonly error?: unknown;
}

type StartOperation = () => Promise<{ operationId: string }>;

/** Follows operations in the main process, so that every screen shows the same state of an application. */
export class AppOperationStore {
  readonly #getOperation: (operationId: string) => Promise<AppOperation | null>;
  readonly #changed = new Emitter();
  #records: ReadonlyMap<string, AppOperationRecord> = new Map();

  constructor(getOperation: (operationId: string) => Promise<AppOperation | null>) {
    this.#getOperation = getOperation;
  }

  readonly subscribe = this.#changed.on;
  readonly read = (): ReadonlyMap<string, AppOperationRecord> => this.#records;

  /** Starts an operation and waits for its end. Does nothing while another one runs for the application. */
  async run(
    appId: string,
    operation: AppOperationType,
    start: StartOperation,
  ): Promise<AppOperationRecord | undefined> {
    if (this.#records.get(appId)?.phase === 'running') return undefined;
    const publish = (record: AppOperationRecord): AppOperationRecord => {
      this.#records = new Map(this.#records).set(appId, record);
      this.#changed.emit();
      return record;
    };
    publish({ operation, phase: 'running', warnings: [] });
    try {
      const { operationId } = await start();
      const { warnings } = await this.mapAppOperationState(operationId);
      return publish({ operation, phase: 'done', warnings });
    } catch (error) {
      publish({ operation, phase: 'error', warnings: [], error });
      throw error;
    }
  }

  /** Waits until the operation has ended. Throws the code of its failure. */
  async mapAppOperationState(operationId: string): Promise<AppOperation> {
    for (;;) {
      const operation = await this.#getOperation(operationId);
      if (!operation) throw new Error('operation-not-found');
      const { state, error = 'app-operation-failed' } = operation;
      if (state === 'succeeded') return operation;
      if (state === 'failed') throw new Error(error);
      if (state === 'cancelled') throw new Error('operation-cancelled');
      await delay(pollIntervalMs);
    }
  }
}

const stores = new WeakMap<RpcApi, AppOperationStore>();

/** Returns the operations of the signed-in identity. */
export function useAppOperations(): AppOperationStore {
  const rpc = useRpc();
  const store =
    stores.get(rpc) ??
    new AppOperationStore((operationId) => rpc.apps.getOperation.query({ operationId }));
  stores.set(rpc, store);
  return store;
}

export function useAppOperation(appId: string): AppOperationRecord | undefined {
  const store = useAppOperations();
  return useSyncExternalStore(store.subscribe, store.read).get(appId);
}

/** Returns a function that loads everything again that shows applications. */
export function useRefreshApps(): () => Promise<unknown> {
  const { apps } = useRpc();
  const queryClient = useQueryClient();
  return () =>
    Promise.all(
      [apps.listInstalled, apps.getDetail].map((query) =>
        queryClient.invalidateQueries(query.queryFilter()),
      ),
    );
}
