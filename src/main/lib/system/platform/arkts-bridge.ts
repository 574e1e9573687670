type CallArkTSFunction = (name: string, callback: (value: unknown) => void) => void;

/** The HarmonyOS host application puts its bridge here before it loads the entry script. */
const bridgeKey = Symbol.for('nuvikwork.arkTsBridge');

/** Calls a function of the HarmonyOS host application. Throws if the process has no such host. */
export const callArkTSFunction: CallArkTSFunction = (name, callback) => {
  const call = (globalThis as { [bridgeKey]?: CallArkTSFunction })[bridgeKey];
  if (!call) throw new Error('The HarmonyOS host application is not available');
  call(name, callback);
};
