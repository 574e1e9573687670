import type { Dispose } from '#shared/async/disposable.ts';

/** "builtin" packages come with the application, "discovered" ones lie in the user's folder, "mcp" ones belong to a connector. */
export type WorkbenchSource = 'builtin' | 'discovered' | 'mcp';

export interface GuestNetworkPolicy {
  mode: 'none' | 'system' | 'allowlist';
  /** Lower-case host names, only in the mode "allowlist". */
  allowedHosts?: readonly string[];
}

export interface GuestSecurityPolicy {
  resourceLimits: { startupTimeoutMs: number; toolTimeoutMs: number; memoryWarningMb: number };
  network: GuestNetworkPolicy;
  /** The paths of the organisation's API that the package names in its manifest. It may call no others. */
  apiPaths: readonly string[];
}

/** A site that the views of a package show signed in. */
export interface AuthenticatedFrame {
  sessionOrigin: string;
  /** Opening it begins the session. */
  bootstrapUrl: string;
  /** How long a session serves before a new one begins. */
  ssoSessionReuseDuration?: { value: string; milliseconds: number };
}

/** What a package says about itself in `manifest.json`. Paths are relative to the package. */
export interface WorkbenchManifest {
  id: string;
  name: string;
  version?: string;
  description?: string;
  nameZh?: string;
  descriptionZh?: string;
  /** The Markdown file with what the agent is told in every turn. */
  systemPrompt?: string;
  /** The folder with one Markdown file for each sub-agent. */
  agents?: string;
  skills?: { enabled: boolean; dir: string };
  /** The kinds of work for which this is the default workbench. */
  defaultWorkspaceModeIds?: readonly string[];
  executionConstraints?: { forceNoVm?: boolean; exposeGlobalMcpTools?: boolean };
  /** Only frames whose origin the market allows are signed in (`WorkbenchPackage.allowedOrigins`). */
  authenticatedFrames?: readonly AuthenticatedFrame[];
  dovriShare?: Record<string, unknown>;
}

/** How the code and the views of a package run. */
export interface WorkbenchRuntimeConfig {
  vadavorId: string;
  /** Both are the directory of the package, unless it comes with the application. */
  packageRoot: { devPath: string; prodResourcePath: string };
  mcp?: {
    /** Under this name, the tools join those of the connectors. */
    serverName: string;
    eager: boolean;
    /** Set for every package that does not come with the application. */
    security?: GuestSecurityPolicy;
    bundle: { devPath: string; prodResourcePath: string; exportName: string };
  };
  /** A page that needs no code of the package. */
  staticUi?: { entry: string; resourceUris: readonly string[] };
}

export interface WorkbenchPackage {
  source: WorkbenchSource;
  manifest: WorkbenchManifest;
  enabled: boolean;
  mcpServerName?: string;
  /** The directory of the installed version. An update replaces its contents. */
  directory: string;
  config: WorkbenchRuntimeConfig;
  /** The https origins that the market allows for signed-in frames. Empty for packages from a file. */
  allowedOrigins: readonly string[];
}

/**
 * The installed workbench packages of the identity for which the current operation runs. `get` and `list` are synchronous
 * and know the packages once `init` has resolved for that identity.
 */
export interface WorkbenchRegistry {
  /** Finds the packages, unless that has been done. Cheap afterwards. */
  init(): Promise<void>;
  get(vadavorId: string): WorkbenchPackage | undefined;
  list(): readonly WorkbenchPackage[];
  /** Reads the packages again. */
  refresh(): Promise<void>;
  /** Fires after packages were installed, updated, removed or switched. */
  readonly onChanged: (listener: () => void) => Dispose;
}

/** What the runtime does for an installation. `connectWorkbenchRuntime` registers it. */
export interface WorkbenchRuntimePort {
  /** Ends the processes and views of a package, and deletes what it has stored if `clearPersistedState` is set. */
  teardownVadavorRuntime(
    vadavorId: string,
    options: { clearPersistedState: boolean },
  ): Promise<void>;
  /** Starts an updated package once. A failure brings the previous version back. */
  activate?(config: WorkbenchRuntimeConfig): Promise<void>;
}
