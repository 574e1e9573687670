import * as z from 'zod';
import type { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Page, Sender } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { NATIVE_VOICE_CAPTURE_IPC } from '#shared/desktop-api/channels.ts';
import { CodedError } from '#shared/errors.ts';
import type { NativeCaptureOpening, NativeCaptureOptions } from '#shared/voice/native-capture.ts';
import { type NativeCaptureOwner, NativeVoiceCaptureService } from './capture-service.ts';
import { createKxaudioRecorderBridge, type KxaudioModule } from './kxaudio-module.ts';

/** The connection that carries recognition. A capture ends when the snapshot changes. */
interface VoiceSyncSource {
  /** Returns the same object as long as nothing has changed, or null while there is no connection. */
  getVoiceSyncSnapshot: () => object | null;
  onVoiceSyncChange: (listener: () => void) => Dispose;
  /** Connects unless that has happened, and returns the snapshot. Rejects if there can be no connection. */
  start: () => Promise<object>;
}

interface CaptureSettings {
  ipc: Pick<DesktopApiIpc, 'handle'>;
  /** Returns a test that fails once the document may no longer record. Throws if it may not now. */
  captureDocument: (from: Sender) => () => boolean;
  microphoneGranted: () => Promise<boolean>;
  /** Called when a page first records with the native audio host. */
  getVoiceSync: () => VoiceSyncSource;
}

interface HandlerDeps extends CaptureSettings {
  service: NativeVoiceCaptureService;
  available: () => boolean;
}

const unavailable: NativeCaptureOpening = { kind: 'rejected', code: 'ASR_NATIVE_UNAVAILABLE' };

/** Lets pages record with the native audio host, until disposed. */
export function registerKxaudioNativeCapture(
  capture: CaptureSettings,
  getModule: () => KxaudioModule | undefined,
  available: () => boolean = () => true,
): Dispose {
  const requireModule = (): KxaudioModule => {
    const module = getModule();
    if (!module) throw new CodedError('ASR_NATIVE_UNAVAILABLE');
    return module;
  };
  const service = new NativeVoiceCaptureService({
    createSession: createKxaudioRecorderBridge(requireModule),
    readNativeClock: () => requireModule().readClock(),
    log: createCategoryLogger('NativeVoiceCapture'),
  });
  const unregister = registerNativeVoiceCaptureIpc({
    ...capture,
    service,
    available: () => available() && getModule() !== undefined,
  });
  return () => {
    unregister();
    service.dispose();
  };
}

function registerNativeVoiceCaptureIpc(deps: HandlerDeps): Dispose {
  const { ipc, service } = deps;
  const followed = new WeakSet<Page>();
  let stopFollowingSync: Dispose | undefined;

  /** Stops recording when the page unloads, even if it cannot say so any more. */
  const followPage = (page: Page): void => {
    if (followed.has(page)) return;
    followed.add(page);
    page.onUnloaded(() => service.cancelStale());
  };

  /** Returns undefined unless this document can record now. */
  const createOwner = async (from: Sender): Promise<NativeCaptureOwner | undefined> => {
    const isTrusted = deps.captureDocument(from);
    if (!deps.available() || !(await deps.microphoneGranted())) return undefined;
    const voiceSync = deps.getVoiceSync();
    stopFollowingSync ??= voiceSync.onVoiceSyncChange(() => service.cancelStale());
    const snapshot = await voiceSync.start().catch(() => undefined);
    if (!snapshot) return undefined;
    const owner: NativeCaptureOwner = {
      documentId: from.documentId,
      authorized: () => isTrusted() && voiceSync.getVoiceSyncSnapshot() === snapshot,
      documentCurrent: () => from.isCurrent,
      emit: (event) => from.page.send(NATIVE_VOICE_CAPTURE_IPC.event, event),
      onRegistered: () => followPage(from.page),
    };
    if (!owner.authorized() || !owner.documentCurrent()) throw new CodedError('ASR_NATIVE_STALE');
    return owner;
  };

  const token = z.tuple([z.string()]);
  const operationId = z.string();
  // The service answers invalid options itself.
  const options = z.custom<NativeCaptureOptions>();
  const extra = z.custom<{ clockSample: true }>().optional();
  const { available, openAndStart, open, readClock, start, finish, cancel, ack } =
    NATIVE_VOICE_CAPTURE_IPC;

  const disposals = [
    () => stopFollowingSync?.(),
    ipc.handle(available, z.tuple([]), () => deps.available()),
    ipc.handle(openAndStart, z.tuple([operationId, options]), async (from, id, wanted) => {
      const owner = await createOwner(from);
      return owner ? service.openAndStart(owner, id, wanted) : unavailable;
    }),
    ipc.handle(open, z.tuple([operationId, options, extra]), async (from, id, wanted, more) => {
      const owner = await createOwner(from);
      return owner ? service.tryOpen(owner, id, wanted, more) : unavailable;
    }),
    ipc.handle(readClock, token, (from, id) => service.readClock(from, id)),
    ipc.handle(start, token, (from, id) => service.start(from, id)),
    ipc.handle(finish, token, (from, id) => service.finish(from, id)),
    ipc.handle(cancel, token, (from, id) => service.cancel(from, id)),
    ipc.handle(ack, z.tuple([z.string(), z.int()]), (from, id, delivery) =>
      service.ack(from, id, delivery),
    ),
  ];
  return () => disposeAll(disposals);
}
