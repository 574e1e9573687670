/**
 * The areas of `src/main`, lowest first. An area may import only from areas listed before it. A file belongs
 * to the longest entry that contains it; the files directly in `src/main` (start-up) sit above all of them.
 */
export const mainAreas: readonly string[] = [
  // Base
  'lib/system',
  'auth/identity',
  'lib/data/paths',
  'lib/logging',
  'lib/system/claim-files',
  'lib/system/identity-startup',
  'lib/system/lifecycle',
  // Infrastructure
  'lib/config',
  'lib/observability',
  'lib/device',
  'lib/network',
  'lib/data',
  'lib/desktop',
  'lib/texts',
  'auth',
  'lib/remote-config',
  // Capabilities
  'lib/permissions',
  'lib/security',
  'lib/extensions',
  'lib/files',
  'lib/host-tools',
  'lib/mcp',
  'lib/agent-engines',
  'lib/memory',
  'lib/knowledge-bases',
  // Turns
  'lib/chat-sessions',
  // Features that start or follow turns
  'lib/task-tools',
  'lib/media',
  'lib/artifact-space',
  'lib/pages',
  'lib/scheduled-tasks',
  'lib/in-app-browser',
  'lib/desktop-presence',
  'lib/app-connectors',
  'lib/cli-connectors',
  'lib/apps',
  'lib/embedded',
  'lib/device-sync',
  'lib/cloud-tasks',
  'lib/spaces',
  'lib/voice',
  'lib/im-channels',
  'lib/growth',
  'lib/diagnostics',
  'lib/updates',
  'lib/product',
  // Composition
  'rpc',
  'ipc',
  'startup',
];

const mainRoot = 'src/main/';
const featureFolder = /^src\/renderer\/features\/([^/]+)\//;

/** Explains why `importer` must not import `imported`, or returns undefined. Paths start at the project root. */
export function findLayerViolation(importer: string, imported: string): string | undefined {
  if (importer.startsWith(mainRoot) && imported.startsWith(mainRoot)) {
    const from = rankOf(importer);
    const to = rankOf(imported);
    if (from === undefined || to === undefined) return 'the area is missing from scripts/layers.ts';
    if (to <= from) return undefined;
    return `${mainAreas[from]} must not import from ${mainAreas[to] ?? 'start-up'}, which is above it`;
  }
  const feature = featureFolder.exec(imported)?.[1];
  if (feature === undefined || feature === featureFolder.exec(importer)?.[1]) return undefined;
  if (featureFolder.test(importer) || importer.startsWith('src/renderer/platform/')) {
    return `the files of the feature "${feature}" are private; meet it in renderer/platform`;
  }
  return undefined;
}

function rankOf(file: string): number | undefined {
  const relative = file.slice(mainRoot.length);
  if (!relative.includes('/')) return mainAreas.length;
  const [area] = mainAreas
    .filter((candidate) => relative.startsWith(`${candidate}/`))
    .sort((a, b) => b.length - a.length);
  return area === undefined ? undefined : mainAreas.indexOf(area);
}
