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
  'lib/diagnostics/redaction.ts',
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
  'lib/capabilities',
  // What the routers of the areas are made of
  'rpc/stale-context.ts',
  'rpc/errors.ts',
  'rpc/trpc.ts',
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
  'lib/device-sync/mobile-remote/frames/outbound-text.ts',
  'lib/embedded',
  'lib/device-sync',
  'lib/notification-center',
  'lib/cloud-tasks',
  'lib/spaces',
  'lib/voice',
  'lib/im-channels',
  'lib/industry-editions',
  'lib/demo-tasks',
  'lib/home',
  'lib/promotion',
  'lib/rewards',
  'lib/attribution',
  'lib/reference-kits',
  'lib/brand-memory',
  'lib/dashboards',
  'lib/shops',
  'lib/slides-templates',
  'lib/diagnostics',
  'lib/updates',
  'lib/identity-claims/claim-records.ts',
  'lib/selective-migration',
  'lib/data-import',
  'lib/identity-claims',
  // Areas without a place of their own: no other area may import them
  'lib',
  // Composition
  'rpc',
  'ipc',
  'startup',
];

/**
 * The folders of the large areas, lowest first. A folder may import only from those before it, and the files directly
 * in an area may import all of them. A folder needs a place only when another one imports it. A subfolder or file that
 * has another place than its folder has its own entry. Each `schema.ts` and `api.ts` may be imported everywhere: they
 * hold only tables or types, which refer to each other.
 */
export const folderOrder: Readonly<Record<string, readonly string[]>> = {
  'src/main/lib/data': [
    'paths',
    'db',
    'settings',
    'ownership.ts',
    'chats/core',
    'scheduled-tasks',
    'sync',
    'workspaces',
    'sidebar',
    'projects',
    'messages',
    'chats',
    'imports',
    'drafts',
    'turn-inputs',
    'session-history',
    'sidebar/operations',
  ],
  'src/main/lib/desktop': [
    'gpu',
    'system-languages.ts',
    'current-language.ts',
    'language.ts',
    'page-policy.ts',
    'shell.ts',
    'ask-in-dialog.ts',
    'relaunch.ts',
    'activation',
    'screen-areas.ts',
    'window-bounds.ts',
    'window-lifecycle.ts',
    'window-manager.ts',
    'deep-links',
    'ipc',
    'floating-surfaces',
    'notifications',
    'sleep',
    'task-manager',
    'unread',
    'window-services',
    'windows-shell',
    'harmony',
  ],
  'src/main/lib/extensions': [
    'skills/skill-document.ts',
    'skills/skill-directories.ts',
    'plugins/package',
    'commands',
    'organization',
    'skill-hub',
    'plugin-runtime/runtime-paths.ts',
    'plugin-runtime/source-watchers',
    'identity-extensions',
    'skills',
    'skill-management',
    'skill-references',
    'skill-creation',
    'install-reports',
    'plugins',
    'plugin-runtime',
    'enterprise/market',
    'skill-market',
    'plugin-market',
    'capabilities',
    'enterprise',
  ],
  'src/main/lib/host-tools': [
    'shell',
    'shell-output',
    'registry',
    'runtimes',
    'sandbox',
    'vm',
    'shell/service',
    'media-read',
    'safe-delete',
    'environment-packages',
    'history',
    'host-open',
    'present-files',
    'skill-manage',
    'skill-scripts',
    'web-search',
    'agent-services',
    'widgets',
  ],
  'src/main/lib/mcp': [
    'upstream',
    'access',
    'gateway-providers/definitions',
    'connectors',
    'gateway-providers/kibuy',
    'markets/definitions',
    'oauth',
    'servers',
    'gateway',
    'connector-service',
    'mcp-settings.ts',
    'turn-tools.ts',
    'runtime-deps.ts',
    'mcp-runtime.ts',
    'lifecycle',
    'plugin-connectors',
    'apps',
    'computer-use',
    'gateway-providers',
    'markets',
    'enterprise-connectors',
  ],
  'src/main/lib/agent-engines': [
    'gateway-environment.ts',
    'environment',
    'availability',
    'model-connections',
    'models',
    'session-routes',
    'custom-models',
    'model-gateway',
    'model-proxy',
    'events',
    'failures',
    'harness-storage',
    'engine-startup',
    'processes',
    'profile-runtime',
    'diagnostics',
    'bindings',
    'runtime-host',
    'admission',
    'main-session',
    'sdk-engine',
    'nuvik-code',
    'acp',
    'opencode',
    'engines.ts',
    'auxiliary',
    'hidden-turns',
    'local-inference',
  ],
  'src/main/lib/agent-engines/local-inference': [
    'device-rules.ts',
    'artifacts',
    'host',
    'server',
    'workflow',
    'product.ts',
    'sessions',
    'setup',
    'exposure',
    'router.ts',
  ],
  'src/main/lib/memory': [
    'cloud-memory.ts',
    'cloud-memory-access.ts',
    'awareness-settings.ts',
    'memory-events.ts',
    'model-runs.ts',
    'background-model.ts',
    'mutation-lock.ts',
    'store',
    'search',
    'nudges',
    'export',
    'tools',
    'reminders',
    'reflection',
    'review-sink',
    'awareness-files',
    'import',
    'cloud',
  ],
  'src/main/lib/chat-sessions': [
    'contributions.ts',
    'task-event-bus.ts',
    'recovery',
    'media',
    'context-budget',
    'sub-agents',
    'environment',
    'prompt',
    'skill-mentions',
    'sdk-events',
    'projection',
    'turn-events',
    'debug-recorder',
    'fan-out',
    'titles',
    'turns',
    'profile-turns.ts',
    'hooks',
    'replay',
    'executor',
    'steering',
    'queue',
    'submission',
    'create-chat-sessions.ts',
    'engine-turns',
    'review',
    'host-extensions.ts',
    'chat-sessions.ts',
    'agent-input',
    'awareness',
    'input-files',
    'lifecycle',
    'local-inference',
    'prompt-suggestions',
    'unread',
  ],
  'src/main/lib/app-connectors': [
    'provider-record.ts',
    'worker-kit',
    'google-worker',
    'microsoft-365-worker',
    'worker-host',
    'google',
    'microsoft-365',
    'start.ts',
    'apple',
    'browser-relay',
    'desktop-control',
    'system-browser-agent',
    'self-control',
  ],
  'src/main/lib/spaces': ['api', 'drive', 'collaboration', 'personal-assistant'],
  'src/main/lib/im-channels': [
    'framework/plugins',
    'framework/media',
    'framework/identity',
    'framework/platform-adapter',
    'framework/configuration',
    'framework/availability',
    'framework/runtime',
    'framework/sessions',
    'framework/pairing',
    'framework/slash-commands',
    'framework/inbound',
    'credentials',
    'replies',
    'delivery-commands',
    'feishu',
    'msteams',
    'slack',
    'tamblo',
    'dorpa',
    'wecom',
    'weixin',
    'whatsapp',
  ],
  'src/main/lib/apps': [
    'constants.ts',
    'views/app-catalogs.ts',
    'packages',
    'identity',
    'runtime',
    'logs',
    'settings',
    'data',
    'host/installed-app.ts',
    'agents/response-model.ts',
    'agents/capability-requests.ts',
    'agents/definitions/agent-spec.ts',
    'agents/definitions/assemble-spec.ts',
    'host',
    'market',
    'views',
    'capabilities',
    'agents',
    'surfaces',
    'build',
    'configuration',
    'open-platform',
    'market/apps-platform.ts',
    'market/connect-installed-apps.ts',
  ],
  'src/main/lib/cli-connectors': [
    'tool-owner.ts',
    'attribution',
    'road',
    'service-tools',
    'proxy',
    'kpw',
    'felto',
    'market/tools.ts',
    'packages',
    'wecom',
    'lark',
    'builtin-programs',
    'hooks',
    'market',
  ],
  'src/main/lib/cloud-tasks': [
    'connection',
    'records',
    'provider',
    'directory',
    'files',
    'admission',
    'resources',
    'service',
    'admission/side-artifacts.ts',
    'directory/procedures.ts',
    'resources/procedures.ts',
    'artifacts',
    'automations',
    'schedules',
  ],
  'src/main/lib/device-sync': [
    'gateway',
    'session-sdk',
    'mobile-remote',
    'assistant-access',
    'mobile-remote/prompt-dispatcher.ts',
    'mobile-remote/assemble-mobile-remote.ts',
    'mobile-remote/mobile-remote.ts',
    'phone',
    'metadata',
    'session-reports',
    'remote-control',
    'local-sessions',
  ],
  'src/main/lib/diagnostics': [
    'redaction.ts',
    'usage-reports/settings.ts',
    'timeline',
    'workbench-delivery',
    'trajectory',
    'archive',
    'feedback',
    'archive/remote-logs',
    'timeline/current-notices.ts',
    'usage-reports',
    'health',
    'turn-traces',
    'turn-usage',
    'context-observations',
    'memory-watch',
    'answer-feedback',
    'feedback-dialog',
  ],
  'src/main/lib/embedded': [
    'embedded-apps',
    'partners',
    'workbenches/packages',
    'sign-on',
    'workbenches',
    'standard-web',
    'forms',
  ],
  'src/platform/shell': [
    'native/system.ts',
    'native/linux',
    'native/macos',
    'native/windows',
    'native/systems.ts',
    'texts.ts',
    'page',
    'browser',
    'host',
    'native',
    'guests',
  ],
  'src/renderer/platform': [
    'rpc',
    'desktop',
    'logging',
    'identity',
    'storage',
    'theme',
    'locale',
    'design',
    'annotations',
    'configuration',
    'workbench',
    'network-check',
    'design/markdown',
    'projects',
    'models',
    'skills',
    'embedded-apps',
    'guests',
    'im-channels',
    'composer/edit-text.ts',
    'voice',
    'composer',
    'tasks',
    'cloud-tasks',
    'account',
    'viewers',
    'artifact-images',
    'market',
    'connectors',
    'market-frames',
    'conversation',
    'spaces',
    'app-views',
    'app-targets',
  ],
};

/** Packages that read what comes from outside. A crafted file may keep them busy for ever, or fill the memory. */
const parsers =
  /^(?:@napi-rs\/canvas|@silurus\/ooxml|@xmldom\/xmldom|exceljs|fflate|file-type|fontkit|fzstd|html-to-text|@hyzyla\/pdfium|image-size|pdfjs-dist|sharp|tar|yauzl)(?:\/|$)/;
/** Reader processes may die. Skill scripts run as commands of the agent, and pages in processes of the browser. */
const mayDie = /^src\/(?:readers|office|renderer|page-bridge)\//;

/** What may load such a package although it must not die, and why. */
export const trustedParserUses: Readonly<Record<string, string>> = {
  'src/main/lib/diagnostics/archive/zip-archive.ts': 'only packs',
  'src/main/lib/diagnostics/feedback/packages.ts': 'only packs',
  'src/main/lib/host-tools/runtimes/downloads/zstd.ts':
    'reads images whose digest the release states',
  'src/platform/shell/native/dbus/tray.ts': 'draws our own icon',
  'services/local-backend/extension-market/package-store.ts':
    'reads what the owner of the services has placed, or a reader process has admitted',
};

/** Returns whether the file loads a parser into a process that must not die. `specifier` is what it imports. */
export function isParserOutOfPlace(importer: string, specifier: string): boolean {
  return parsers.test(specifier) && !mayDie.test(importer) && !(importer in trustedParserUses);
}

const mainRoot = 'src/main/';
const featureFolder = /^src\/renderer\/features\/([^/]+)\//;

/** Explains why `importer` must not import `imported`, or returns undefined. Paths start at the project root. */
export function findLayerViolation(importer: string, imported: string): string | undefined {
  return findAreaViolation(importer, imported) ?? findFolderViolation(importer, imported);
}

function findFolderViolation(importer: string, imported: string): string | undefined {
  const area = Object.keys(folderOrder).find(
    (root) => importer.startsWith(`${root}/`) && imported.startsWith(`${root}/`),
  );
  if (area === undefined || /\/(?:schema|api)\.ts$/.test(imported)) return undefined;
  const folders = folderOrder[area]!;
  const [fromFile = '', toFile = ''] = [importer, imported].map((file) =>
    file.slice(area.length + 1),
  );
  const [from, to] = [rankIn(folders, fromFile), rankIn(folders, toFile)];
  const [fromFolder, toFolder] = [fromFile.split('/')[0], toFile.split('/')[0]];
  if (to === undefined) {
    if (from === folders.length || fromFolder === toFolder) return undefined;
    return `other folders import ${toFolder}, so give it a place among those of ${area} in scripts/layers.ts`;
  }
  // A folder without a place is above all that have one.
  if (to <= (from ?? folders.length - 1)) return undefined;
  const name = from === undefined ? fromFolder : folders[from];
  return `in ${area}, ${name} must not import from ${folders[to] ?? 'the top'}, which is above it`;
}

function findAreaViolation(importer: string, imported: string): string | undefined {
  if (importer.startsWith(mainRoot) && imported.startsWith(mainRoot)) {
    const from = rankOf(importer);
    const to = rankOf(imported);
    if (from === undefined || to === undefined) return 'the area is missing from scripts/layers.ts';
    if (mainAreas[from] === 'lib' && to === from && areaOf(importer) !== areaOf(imported)) {
      return 'an area that others import needs a place in scripts/layers.ts';
    }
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

const areaOf = (file: string): string | undefined => file.split('/')[3];

function rankOf(file: string): number | undefined {
  return rankIn(mainAreas, file.slice(mainRoot.length));
}

/** Returns the index of the longest entry that contains the file. A file beside the entries is above all of them. */
function rankIn(entries: readonly string[], file: string): number | undefined {
  const [entry] = entries
    .filter((candidate) => file === candidate || file.startsWith(`${candidate}/`))
    .sort((a, b) => b.length - a.length);
  if (entry !== undefined) return entries.indexOf(entry);
  return file.includes('/') ? undefined : entries.length;
}
