import type { Dispose } from '#shared/async/disposable.ts';
import type {
  AppCatalogSnapshot,
  AppInputBoxRequest,
  AppViewConversation,
  AppViewDisplayAnswer,
  AppViewDisplayRequest,
  AppViewDocument,
  AppViewMessage,
  AppViewOpening,
  AppViewPush,
  AppViewReply,
  InstalledAppEntry,
} from '#shared/apps/views.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';

/** What applications ask of a window. */
export type AppWindowRequest = AppViewDisplayRequest | AppInputBoxRequest;

interface Call<Input, Output> {
  mutate: (input: Input, options?: { signal?: AbortSignal }) => Promise<Output>;
}

interface Subscription<Input, Item> {
  subscribe: (
    input: Input,
    handlers: { onData: (item: Item) => void; onError: (error: unknown) => void },
  ) => { unsubscribe: Dispose };
}

/** An interface as a plain record, which procedures accept with further fields. */
type Fields<Value> = Pick<Value, keyof Value>;

/** The procedures for installed applications and their views. */
export interface AppViewProcedures {
  readonly installedDeskComponents: Subscription<undefined, AppCatalogSnapshot<InstalledAppEntry>>;
  readonly openView: Call<AppViewOpening & { input: unknown }, AppViewDocument>;
  readonly rebindView: Call<
    { documentId: string; conversation?: AppViewConversation },
    AppViewDocument
  >;
  readonly viewPushes: Subscription<{ documentId: string }, AppViewPush>;
  readonly sendViewMessage: Call<{ documentId: string; message: AppViewMessage }, AppViewReply>;
  readonly closeView: Call<{ appId: string; viewInstanceId: string }, unknown>;
  readonly windowRequests: Subscription<undefined, AppWindowRequest>;
  readonly admitWindowRequest: Call<{ requestId: string; kind: 'view' | 'input-box' }, unknown>;
  readonly answerWindowRequest: Call<
    { serverName: string; subChatId: string; answer: Fields<AppViewDisplayAnswer> },
    unknown
  >;
}

export function appViewProcedures(rpc: RpcApi): AppViewProcedures {
  return rpc.nkapp;
}
