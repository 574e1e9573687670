import type { OpenPathOption } from '#shared/desktop-api.ts';
import { HARMONY_SHARE_IPC, MATERIAL_OBSERVATION_IPC } from '#shared/desktop-api/channels.ts';
import type { Bridge } from '../bridge.ts';

export function createShellFileDesktopApi(bridge: Bridge) {
  const open = bridge.request('shell:open-path');
  return {
    onFileChanged: bridge.event('file-changed'),
    openExternal: bridge.request('shell:open-external'),
    openExternalWithPendingOrg: bridge.request('shell:open-external-with-pending-org'),
    openPath: (path: string, option?: OpenPathOption) => (option ? open(path, option) : open(path)),
    revealInFileManager: bridge.request('shell:reveal-in-file-manager'),
    readLocalFile: bridge.request('file:read-local'),
    statLocalFile: bridge.request('file:stat-local'),
  };
}

export function createClipboardDesktopApi(bridge: Bridge) {
  return {
    clipboardReadText: bridge.request('clipboard:read-text'),
    clipboardAvailableFormats: bridge.request('clipboard:available-formats'),
    clipboardReadFileReferences: bridge.request('clipboard:read-file-references'),
    clipboardReadImage: bridge.request('clipboard:read-image'),
    clipboardWriteImage: bridge.request('clipboard:write-image'),
    clipboardPaste: bridge.request('clipboard:paste'),
    clipboardWrite: bridge.request('clipboard:write'),
    clipboardWriteRichText: bridge.request('clipboard:write-rich-text'),
  };
}

export function createHarmonyShareDesktopApi(bridge: Bridge) {
  return {
    initializeHarmonyShare: bridge.request(HARMONY_SHARE_IPC.INITIALIZE),
    takePendingHarmonyShareTransfers: bridge.request(HARMONY_SHARE_IPC.TAKE_PENDING),
    prepareHarmonyShareOutgoing: bridge.request(HARMONY_SHARE_IPC.PREPARE_OUTGOING),
    clearHarmonyShareOutgoing: bridge.request(HARMONY_SHARE_IPC.CLEAR_OUTGOING),
    acknowledgeHarmonyShareReceived: bridge.request(HARMONY_SHARE_IPC.ACKNOWLEDGE_RECEIVED),
    onHarmonyShareEvent: bridge.event(HARMONY_SHARE_IPC.EVENT),
  };
}

export function createMaterialObservationDesktopApi(bridge: Bridge) {
  return {
    registerMaterialObservation: bridge.request(MATERIAL_OBSERVATION_IPC.register),
    unregisterMaterialObservation: bridge.request(MATERIAL_OBSERVATION_IPC.unregister),
    prepareMaterialObservations: bridge.request(MATERIAL_OBSERVATION_IPC.prepare),
    lookupMaterialObservations: bridge.request(MATERIAL_OBSERVATION_IPC.lookup),
    completeMaterialObservations: bridge.request(MATERIAL_OBSERVATION_IPC.complete),
    cancelMaterialObservations: bridge.request(MATERIAL_OBSERVATION_IPC.cancel),
    respondMaterialObservation: bridge.request(MATERIAL_OBSERVATION_IPC.response),
    onMaterialObservation: bridge.event(MATERIAL_OBSERVATION_IPC.message),
  };
}
