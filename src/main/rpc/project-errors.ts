import { TRPCError } from '@trpc/server';
import type { TRPC_ERROR_CODE_KEY } from '@trpc/server/rpc';
import { LocalProjectError } from '#main/lib/data/projects/local-project-error.ts';
import { SidebarTaskLayoutError } from '#main/lib/data/sidebar/sidebar-settings.ts';
import type { CodedError } from '#shared/errors.ts';
import { localIdentityTrpcError } from './errors.ts';

/** Every other failure of a project or of the layout is a bad request. */
const rpcCodes: Partial<Record<CodedError['code'], TRPC_ERROR_CODE_KEY>> = {
  CHAT_NOT_FOUND: 'NOT_FOUND',
  PROJECT_NOT_FOUND: 'NOT_FOUND',
  SIDEBAR_TASK_NOT_LISTED: 'NOT_FOUND',
  LOCAL_PROJECT_NOT_ALLOWED: 'FORBIDDEN',
  ORDER_REVISION_CONFLICT: 'CONFLICT',
  PROJECT_CHANGED: 'CONFLICT',
  SIDEBAR_LAYOUT_CHANGED: 'CONFLICT',
  SIDEBAR_LAYOUT_NEWER: 'PRECONDITION_FAILED',
};

/** Runs a synchronous operation on projects or the sidebar, and gives its failures their RPC codes. */
export function callLocalProjectService<Result>(operation: () => Result): Result {
  try {
    return operation();
  } catch (cause) {
    if (cause instanceof LocalProjectError || cause instanceof SidebarTaskLayoutError) {
      const code = rpcCodes[cause.code] ?? 'BAD_REQUEST';
      throw new TRPCError({ code, message: cause.message, cause });
    }
    return localIdentityTrpcError(cause);
  }
}
