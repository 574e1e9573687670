/**
 * Calls a function of the HarmonyOS host application. It returns nothing; if the function has a result, its last
 * argument is a callback that receives it.
 */
export type HarmonyBridge = (name: string, returnKind: 'void', args: readonly unknown[]) => void;

/** The HarmonyOS host application puts its bridge here before it loads the entry script. */
const bridgeKey = Symbol.for('nuvikwork.arkTsBridge');

/** Throws if the process has no such host. */
export const callHarmonyBridge: HarmonyBridge = (name, returnKind, args) => {
  const call = (globalThis as { [bridgeKey]?: HarmonyBridge })[bridgeKey];
  if (!call) throw new Error('The HarmonyOS host application is not available');
  call(name, returnKind, args);
};

/** Calls a function whose only argument is the callback. */
export function callArkTSFunction(name: string, callback: (value: unknown) => void): void {
  callHarmonyBridge(name, 'void', [callback]);
}
