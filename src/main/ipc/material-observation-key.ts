type CloudRuntime = { runtimeId: string; generation: number };

type ObservedLocation =
  | { kind: 'conversation'; chatId: string; subChatId: string }
  | { kind: 'preview'; chatId: string; subChatId: string; previewId: string }
  | { kind: 'app-new'; appId: string; viewId: string }
  | { kind: 'artifact'; artifactId: string }
  | ({ kind: 'cloud-task'; taskId: string } & CloudRuntime)
  | ({ kind: 'remote-task'; deviceId: string; taskId: string } & CloudRuntime)
  | ({ kind: `${string}draft`; draftId: string } & CloudRuntime);

/** Returns the key under which the material observations of one location are stored. */
export function getMaterialObservationScopeKey({
  storageKey,
  location,
}: {
  storageKey: string;
  location: ObservedLocation;
}): string {
  return JSON.stringify([storageKey, location.kind, ...getIdentifyingFields(location)]);
}

function getIdentifyingFields(location: ObservedLocation): (string | number)[] {
  switch (location.kind) {
    case 'conversation':
      return [location.chatId, location.subChatId];
    case 'preview':
      return [location.chatId, location.subChatId, location.previewId];
    case 'app-new':
      return [location.appId, location.viewId];
    case 'artifact':
      return [location.artifactId];
    case 'cloud-task':
      return [location.runtimeId, location.generation, location.taskId];
    case 'remote-task':
      return [location.deviceId, location.runtimeId, location.generation, location.taskId];
    default:
      return [location.runtimeId, location.generation, location.draftId];
  }
}
