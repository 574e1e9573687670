import { TRPCError } from '@trpc/server';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { RpcContext } from '#main/rpc/trpc.ts';
import {
  captureCurrentHostIdentityLease,
  runWithHostIdentityLease,
} from '../identity/host-identity.ts';
import type { OperationOwner } from './authorization-workflow.ts';
import { OpenPlatformHttpError } from './http-client.ts';

/** Returns the calling document. An operation belongs to the one that has begun it. */
function caller({ caller: sender }: Pick<RpcContext, 'caller'>): OperationOwner {
  const assertCurrent = (): void => {
    if (!sender?.isCurrent) throw new OpenPlatformHttpError('caller_changed');
  };
  assertCurrent();
  return { id: `${sender?.page.id}:${sender?.documentId}`, assertCurrent };
}

export type Work<Result> = (owner: OperationOwner) => Result | Promise<Result>;

/** Runs the work for the identity of the call. What is wrong with the identity is reported as it is. */
export async function runForCaller<Result>(
  context: Pick<RpcContext, 'caller'>,
  work: Work<Result>,
  toRpcError: (error: unknown) => TRPCError,
): Promise<Result> {
  try {
    const lease = captureCurrentHostIdentityLease();
    return await runWithHostIdentityLease(lease, async () => work(caller(context)));
  } catch (error) {
    if (error instanceof LocalIdentityError || error instanceof TRPCError) throw error;
    throw toRpcError(error);
  }
}
