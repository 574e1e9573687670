import * as z from 'zod';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { Sender } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { localIdentityScopeSchema } from '#shared/identity.ts';
import { ASR_SDK_DEV_IPC, type TaskTarget } from '#shared/voice/asr-sdk-dev.ts';
import { getVoiceInputSettings } from '../input-settings.ts';
import { isNativeVoiceCaptureEnabled } from '../native/native-capture.ts';
import { getSpeechStatus } from '../session/speech-server.ts';
import { trusted } from './asr-documents.ts';
import { RecognitionBridge, type TaskText } from './recognition-bridge.ts';
import { validateAsrDevOpenId, validateAsrDevSyncRequest } from './sync-requests.ts';
import { prepareTaskText } from './task-text.ts';
import { followVoiceSync, getVoiceSync, type VoiceSync } from './voice-sync.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'handle'>;
  /** Creates the bridge with the first task. */
  getBridge: () => RecognitionBridge;
  getVoiceSync: () => Pick<VoiceSync, 'isAvailable'>;
  /** Calls `start` once voice sync is in use, and what that returns when disposed. */
  followVoiceSync: (start: (voiceSync: VoiceSync) => Dispose) => Dispose;
  /** Returns a test that fails once the document may use no tasks any more. Throws if it may not now. */
  captureDocument: (from: Sender) => () => boolean;
  isEnabled: () => boolean;
  hasSpeechServer: () => Promise<boolean>;
  isNativeCaptureEnabled: () => Promise<boolean>;
  prepareText: (openId: string, target: TaskTarget) => TaskText;
}

const bridge = new LazyService(
  () =>
    new RecognitionBridge({ voiceSync: getVoiceSync(), log: createCategoryLogger('VoiceSync') }),
);

const nothing = z.tuple([]);
const targetSchema = z.object({
  source: z.string().min(1).max(40),
  subChatId: z.string().optional(),
  textBefore: z.string().optional(),
  identityScope: localIdentityScopeSchema,
});
const syncSchema = z.tuple([z.string(), z.unknown(), localIdentityScopeSchema]);
const messageSchema = z.union([z.string(), z.instanceof(Uint8Array)]);

/** Serves the recognition tasks of pages until disposed. Nothing connects before the first one. */
export function registerAsrSdkDevIpc(deps: Deps = createDeps()): Dispose {
  const { ipc, getBridge, captureDocument } = deps;
  const { enabled, nativeCaptureEnabled, open, send, confirm, close, sync, event } =
    ASR_SDK_DEV_IPC;
  const isAvailable = (from: Sender): boolean => {
    try {
      captureDocument(from);
    } catch {
      return false;
    }
    return deps.isEnabled() && deps.getVoiceSync().isAvailable();
  };
  const disposals = [
    deps.followVoiceSync((voiceSync) => () => voiceSync.stopVoiceSync()),
    ipc.handle(enabled, nothing, isAvailable),
    ipc.handle(
      nativeCaptureEnabled,
      nothing,
      async (from) => isAvailable(from) && deps.isNativeCaptureEnabled(),
    ),
    ipc.handle(open, z.tuple([z.string(), targetSchema]), async (from, id, target) => {
      const isTrusted = captureDocument(from);
      const openId = validateAsrDevOpenId(id);
      // Without a speech server, no sound may leave the page.
      if (!(await deps.hasSpeechServer())) throw new CodedError('SPEECH_SERVER_MISSING');
      const { page, documentId } = from;
      const owner = {
        documentId,
        isTrusted,
        emit: (sent: unknown) => page.send(event, sent),
        onUnloaded: (listener: () => void) =>
          page.onUnloaded((unloaded) => {
            if (unloaded.documentId === documentId) listener();
          }),
      };
      return getBridge().open(owner, openId, () => deps.prepareText(openId, target));
    }),
    ipc.handle(send, z.tuple([z.string(), messageSchema]), ({ documentId }, token, message) =>
      getBridge().send(documentId, token, message),
    ),
    ipc.handle(confirm, z.tuple([z.string(), z.int()]), ({ documentId }, token, receipt) =>
      getBridge().confirm(documentId, token, receipt),
    ),
    ipc.handle(close, z.tuple([z.string()]), ({ documentId }, token) =>
      getBridge().closeTask(documentId, token),
    ),
    ipc.handle(sync, syncSchema, (from, method, body, identityScope) => {
      captureDocument(from);
      captureLocalIdentityScope(identityScope);
      return getBridge().sync(validateAsrDevSyncRequest(method, body));
    }),
  ];
  return () => disposeAll(disposals);
}

function createDeps(): Deps {
  return {
    ipc: desktopApiIpc,
    getBridge: bridge.get,
    getVoiceSync,
    followVoiceSync,
    captureDocument: trusted,
    isEnabled: () => getVoiceInputSettings().enabled,
    hasSpeechServer: async () => (await getSpeechStatus()).server !== null,
    isNativeCaptureEnabled: isNativeVoiceCaptureEnabled,
    prepareText: prepareTaskText,
  };
}
