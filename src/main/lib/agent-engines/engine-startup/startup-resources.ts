interface DiscoveryLease {
  release(): void;
}

export interface StartupResourceRequest<PluginRuntime> {
  signal: AbortSignal;
  passiveTurn?: boolean;
  hiddenControlCommand?: boolean;
  /** True if the turn has its own fixed set of connectors. */
  scopedMcp?: boolean;
  needsRuntimeDiscovery: boolean;
  buildPluginRuntime: () => Promise<PluginRuntime>;
  /** Starts listing the connectors' tools, where they are not listed as soon as they connect. */
  beginDiscovery?: () => DiscoveryLease;
}

export interface StartupResources<PluginRuntime> {
  pluginRuntime: Promise<PluginRuntime>;
  ensureRuntimeDiscovery(): void;
  release(): void;
}

/** Starts the slow preparations of an engine session side by side. The caller must release the result. */
export function beginStartupResourcePreparation<PluginRuntime>(
  request: StartupResourceRequest<PluginRuntime>,
): StartupResources<PluginRuntime> {
  const { signal, passiveTurn, hiddenControlCommand, scopedMcp } = request;
  let isReleased = false;
  let discovery: DiscoveryLease | undefined;

  const ensureRuntimeDiscovery = (): void => {
    if (isReleased || signal.aborted || passiveTurn || hiddenControlCommand || scopedMcp) return;
    discovery ??= request.beginDiscovery?.();
  };
  const release = (): void => {
    if (!isReleased) discovery?.release();
    isReleased = true;
  };

  if (request.needsRuntimeDiscovery) ensureRuntimeDiscovery();
  const pluginRuntime = (async () => request.buildPluginRuntime())();
  // This also keeps a failure from counting as unhandled before the caller awaits it.
  pluginRuntime.catch(release);
  return { pluginRuntime, ensureRuntimeDiscovery, release };
}
