interface WorkbenchEntry {
  enabled: boolean;
  /** "discovered" for a package in the user's own folders. */
  source: string;
  manifest: { id: string };
}

interface WorkbenchChoice {
  registry: readonly WorkbenchEntry[];
  /** What the page was opened with. */
  requestedId?: string;
  hasUserSelection?: boolean;
  selectedId?: string;
  /** The package that comes with the chosen kind of work, if the user may use it. */
  defaultId?: string;
}

/** Returns the id of the workbench package that a new task works with. */
export function resolveActiveVadavor({
  registry,
  requestedId,
  hasUserSelection = false,
  selectedId,
  defaultId,
}: WorkbenchChoice): string | undefined {
  const wantedId = hasUserSelection ? selectedId : requestedId;
  const wanted = registry.find(({ enabled, manifest }) => enabled && manifest.id === wantedId);
  const isUsable = wanted && (hasUserSelection || wanted.source === 'discovered');
  return isUsable ? wanted.manifest.id : defaultId;
}
