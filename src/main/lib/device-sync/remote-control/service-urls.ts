/** Both the remote-control center and its worker API keep the sessions under this path. */
function urlOf(base: string, sessionId: string, ...path: string[]): string {
  const parts = ['sessions', sessionId, ...path].map(encodeURIComponent);
  return [base.replace(/\/+$/, ''), ...parts].join('/');
}

export const sessionUrl = (centerBase: string, sessionId: string): string =>
  urlOf(centerBase, sessionId);
export const workerBridgeUrl = (centerBase: string, sessionId: string): string =>
  urlOf(centerBase, sessionId, 'bridge');

export const workerEventsUrl = (apiBase: string, sessionId: string): string =>
  urlOf(apiBase, sessionId, 'worker', 'events');
export const workerEventsStreamUrl = (apiBase: string, sessionId: string): string =>
  urlOf(apiBase, sessionId, 'worker', 'events', 'stream');
export const workerEventsDeliveryUrl = (apiBase: string, sessionId: string): string =>
  urlOf(apiBase, sessionId, 'worker', 'events', 'delivery');
export const workerHeartbeatUrl = (apiBase: string, sessionId: string): string =>
  urlOf(apiBase, sessionId, 'worker', 'heartbeat');
export const workerStateUrl = (apiBase: string, sessionId: string): string =>
  urlOf(apiBase, sessionId, 'worker', 'state');
export const workerArtifactUploadsUrl = (apiBase: string, sessionId: string): string =>
  urlOf(apiBase, sessionId, 'worker', 'artifacts');
export const workerArtifactCompleteUrl = (
  apiBase: string,
  sessionId: string,
  artifactId: string,
): string => urlOf(apiBase, sessionId, 'worker', 'artifacts', artifactId, 'complete');
