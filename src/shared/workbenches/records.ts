/** An installed workbench package, as the windows show it. */
export interface InstalledWorkbench {
  manifest: {
    id: string;
    name: string;
    version?: string;
    description?: string;
    nameZh?: string;
    descriptionZh?: string;
  };
  /** "builtin" packages come with the application, "discovered" ones lie in the user's folder, "mcp" ones belong to a connector. */
  source: 'builtin' | 'discovered' | 'mcp';
  enabled: boolean;
}

/** What a package may reach besides its own files and records. */
export interface WorkbenchAccess {
  /** The servers with which it exchanges data. "*" stands for all. */
  servers: string[];
  /** The paths of the product's API that it calls as the signed-in user. */
  apiPaths: string[];
}

/** The package in an archive, which the user sees before it is installed. */
export interface WorkbenchFile extends Pick<
  InstalledWorkbench['manifest'],
  'name' | 'version' | 'description' | 'nameZh' | 'descriptionZh'
> {
  access: WorkbenchAccess;
  /** Set if it would replace this version. */
  installedVersion?: string;
  /** The name of that version. Anybody can give a package the id of another workbench. */
  installedName?: string;
  /** What that version may reach. */
  installedAccess?: WorkbenchAccess;
}

/** A workbench package that the market offers to the account. */
export interface OfferedWorkbench {
  id: string;
  name: string;
  description: string;
  version: string;
  isOfficial: boolean;
  /** False while the offer comes from the cache. */
  installable: boolean;
  nameZh?: string;
  descriptionZh?: string;
  author?: string;
  authorZh?: string;
  iconUrl?: string;
  coverUrl?: string;
  /** In bytes. */
  fileSize?: number;
}

export interface WorkbenchOffers {
  /** "cached" offers are those of the last answer. They can be read, but not installed. */
  status: 'fresh' | 'cached' | 'unavailable';
  workbenches: OfferedWorkbench[];
}

export interface WorkbenchUpdate {
  id: string;
  installedVersion: string;
  availableVersion: string;
}

export interface WorkbenchInstallProgress {
  taskId: string;
  vadavorId: string;
  operation: 'install' | 'update' | 'uninstall';
  phase: 'download' | 'extract' | 'install';
  /** From 0 to 100 over all phases. It never falls. */
  percent: number;
  status: 'running' | 'success' | 'error';
  error?: string;
}

/** Names a package of the market. The main process knows its address and its digest. */
export interface WorkbenchInstallRequest {
  taskId: string;
  vadavorId: string;
  /** The version that the user has seen. */
  version: string;
}

/** A page with which a workbench stands beside a conversation. */
export interface WorkbenchView {
  viewId: string;
  title: string;
}
