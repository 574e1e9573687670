import { getLanguage } from '#main/lib/desktop/language.ts';
import path from 'node:path';
import type { CallToolResult, ReadResourceResult } from '@modelcontextprotocol/client';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { MCP_APP_HTML_TYPE } from '#main/lib/mcp/apps/html-resource.ts';
import type {
  ApplicationClients,
  Registration,
} from '#main/lib/mcp/servers/application-clients.ts';
import type {
  PageLogLine,
  PoolClient,
  ToolCallOptions,
} from '#main/lib/mcp/servers/pool-client.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import type { InvocationTarget } from '#platform/app-runtime/protocol.ts';
import { AppRuntimeError, type SessionReference } from '#shared/apps/errors.ts';
import type { AppView } from '#shared/apps/manifest.ts';
import { AppStructureError } from '#shared/apps/structure.ts';
import type { AppTool } from '#shared/apps/tool-catalog.ts';
import { A2UI_MIME_TYPE } from '#shared/embedded-apps/forms.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { APP_SERVICE_ID, APP_UI_ROOT, createAppServerName } from '../constants.ts';
import { resolveTrustedPackageRoot } from '../packages/package-files.ts';
import { isA2uiToolMetadata } from '../packages/manifest/tool-metadata.ts';
import { renderCsp } from '../packages/manifest/view-security.ts';
import type { InvokeOptions } from '../runtime/app-runtime.ts';
import { nameInstalledApp } from '../views/app-catalogs.ts';
import {
  type AppRuntimeDescription,
  type InstalledApp,
  readAppToolCatalog,
} from './installed-app.ts';
import {
  listInput,
  parseA2uiResourceUri,
  toMcpTool,
  toToolCallResult,
  waitForToolDeadline,
} from './tool-protocol.ts';
import {
  parseUiResourceUriPath,
  readUiResource,
  resolveUiResourcePath,
  resolveUiRoot,
  resourceError,
} from './ui-resources.ts';

/** Tools may work for long, for example on many files. The user can stop them at any time. */
const toolTimeoutMs = 10 * 60_000;
const textTypes = /^(text\/|application\/(json|javascript)|image\/svg)/;

/** Calls application code, which starts if it does not run. */
export type InvokeApp = (
  target: InvocationTarget,
  operation: string,
  payload: unknown,
  options: InvokeOptions & { readonly isRepeatable: boolean },
) => Promise<unknown>;

/** Adds the application's own session to what is known of a call, if the conversation runs one. */
export type CaptureSession = (
  appId: string,
  context: { readonly chat: { readonly id: string } },
) => Promise<{ readonly session?: SessionReference }>;

interface ComponentDeps {
  readonly scope: LocalIdentityScope;
  readonly clients: Pick<
    ApplicationClients,
    'registerIdentityAppRuntimeClient' | 'unregisterIdentityAppRuntimeClient'
  >;
  readonly invoke: InvokeApp;
  readonly captureSession?: CaptureSession;
  readonly writePageLog?: (line: PageLogLine) => void;
  /** Returns false once the installation was replaced, stopped or removed. */
  readonly isCurrent: () => boolean;
}

export interface UiFile {
  readonly content: Buffer;
  readonly mimeType: string;
}

export interface ViewFile extends UiFile {
  readonly contentSecurityPolicy: string;
}

interface ResolvedView {
  readonly view: AppView;
  readonly relativePath: string;
  readonly filePath: string;
}

/** Offers the tools of an installed application to agents, and its files to its views. */
export class AppDeskComponentRuntime {
  readonly description: AppRuntimeDescription;
  readonly proxyClient: PoolClient;
  readonly #app: InstalledApp;
  readonly #deps: ComponentDeps;
  readonly #uiRoot: string | undefined;
  readonly #views: ReadonlyMap<string, ResolvedView>;
  readonly #targets: ReadonlyMap<string, InvocationTarget>;
  #isRegistered = false;

  private constructor(
    app: InstalledApp,
    deps: ComponentDeps,
    description: AppRuntimeDescription,
    ui: { root?: string; views: ReadonlyMap<string, ResolvedView> },
  ) {
    this.#app = app;
    this.#deps = deps;
    this.description = description;
    this.#uiRoot = ui.root;
    this.#views = ui.views;
    this.#targets = indexToolTargets(app, description.tools);
    this.proxyClient = this.#createProxyClient();
  }

  /** Reads and checks what the application offers. Its code does not run for this. */
  static async open(app: InstalledApp, deps: ComponentDeps): Promise<AppDeskComponentRuntime> {
    const packageRoot = await resolveTrustedPackageRoot(app.packageRoot, 'Desk Component');
    const description = await readAppToolCatalog({ ...app, packageRoot });
    const declared = app.manifest.capabilities.views ?? [];
    const hasPage = description.tools.some((tool) => tool.mcpApp ?? findForm(tool));
    if (declared.length === 0 && !hasPage) {
      return new AppDeskComponentRuntime(app, deps, description, { views: new Map() });
    }
    const root = await resolveUiRoot(packageRoot, APP_UI_ROOT);
    const serverName = createAppServerName(app.appId);
    const views = await Promise.all(
      declared.map(async (view) => {
        const relativePath = parseUiResourceUriPath(view.resourceUri, serverName);
        const filePath = await resolveUiResourcePath(root, relativePath, view.resourceUri);
        return [view.id, { view, relativePath, filePath }] as const;
      }),
    );
    return new AppDeskComponentRuntime(app, deps, description, { root, views: new Map(views) });
  }

  get isRegistered(): boolean {
    return this.#isRegistered;
  }

  /** Offers the tools to agents. Throws if another application holds the name. */
  register(): Registration {
    const { scope, clients } = this.#deps;
    const registration = clients.registerIdentityAppRuntimeClient(scope, this.proxyClient);
    this.#isRegistered = registration === 'registered';
    return registration;
  }

  /** Withdraws the tools, unless another client has taken their place. */
  dispose(): void {
    this.#isRegistered = false;
    this.#deps.clients.unregisterIdentityAppRuntimeClient(this.#deps.scope, this.proxyClient);
  }

  /** Reads a file for a view. "index.html" stands for the view's own document, whatever its name. */
  async readViewResource(viewId: string, relativePath: string): Promise<ViewFile> {
    const own = this.#views.get(viewId)?.relativePath;
    return this.readViewResourceFile(
      viewId,
      relativePath === 'index.html' && own !== undefined ? own : relativePath,
    );
  }

  async readViewResourceFile(viewId: string, relativePath: string): Promise<ViewFile> {
    const resolved = this.#views.get(viewId);
    if (!resolved || !this.#deps.isCurrent()) throw viewUnavailable();
    const { view, filePath } = resolved;
    const isDocument = relativePath === resolved.relativePath;
    if (!isDocument && /\.html?$/i.test(relativePath)) {
      throw new AppStructureError('NKAPP protocol does not expose other HTML views');
    }
    const file = await this.readUiFile(relativePath, isDocument ? filePath : undefined);
    if (!this.#deps.isCurrent()) throw viewUnavailable();
    const csp = view.security?.csp ?? {};
    return {
      ...file,
      contentSecurityPolicy: renderCsp(csp, [], "'self'", csp.wasmUnsafeEval),
    };
  }

  /** Reads a file of the views. Throws if it is no longer the `expected` one. */
  async readUiFile(relativePath: string, expected?: string, name = relativePath): Promise<UiFile> {
    if (!this.#uiRoot) throw resourceError('is unavailable', name);
    const file = await resolveUiResourcePath(this.#uiRoot, relativePath, name);
    if (expected !== undefined && file !== expected) {
      throw resourceError('path changed after activation', name);
    }
    const mimeType = lookupMimeType(path.basename(file)) ?? 'application/octet-stream';
    return { content: await readUiResource(file, name), mimeType };
  }

  #createProxyClient(): PoolClient {
    const { appId, installationId, operationId, manifest } = this.#app;
    const { appDisplayName, tools } = this.description;
    const mcpAppsEnabled = manifest.ext.mcpApps === true;
    const withUi = tools.filter(({ mcpApp }) => mcpApp !== undefined);
    return {
      name: createAppServerName(appId),
      // Without tools, the name is left to the connector of the application's service.
      ...(tools.length > 0 && { displayName: manifest.name }),
      source: 'nkapp',
      status: 'connected',
      lastUpdated: Date.now(),
      isExternal: true,
      // The worker is confined, so a tool that says that it only reads can at most change the application's own data. A
      // view that reaches servers could pass on what the tool was given.
      hasTrustedAnnotations: !this.#reachesServers(),
      getTitle: () => nameInstalledApp(appId, manifest),
      getToolTitle: (toolName) => {
        const title = tools.find(({ name }) => name === toolName)?.displayName;
        return getLanguage().startsWith('zh') ? title?.zh : title?.en;
      },
      listToolInput: (toolName, input) =>
        listInput(tools.find(({ name }) => name === toolName)?.inputNames, input, getLanguage()),
      audience: notGuests,
      runtimeOwner: 'app-runtime',
      appRuntimeIdentity: { appId, installationId, packageRevision: operationId },
      appRuntimeToolExposure: 'global-model',
      runtimePolicy: { isAvailable: this.#deps.isCurrent },
      localMcpApps: {
        enabled: mcpAppsEnabled,
        installationId,
        packageRevision: operationId,
        resources: withUi.map(({ name, mcpApp }) => ({
          toolName: name,
          resourceUri: mcpApp!.resourceUri,
          hasHtmlTransform: false,
        })),
      },
      tools: tools.map((tool) => toMcpTool(tool, { appDisplayName, mcpAppsEnabled })),
      callTool: (name, input, signal, options) =>
        runWithChatIdentityScope(this.#deps.scope, () =>
          this.#callTool(name, input, signal, options),
        ),
      writePageLog: this.#deps.writePageLog,
      readResource: (uri, signal) =>
        runWithChatIdentityScope(this.#deps.scope, () => this.#readResource(uri, signal)),
    };
  }

  #reachesServers(): boolean {
    const policies = [
      ...(this.#app.manifest.capabilities.views ?? []).map(({ security }) => security?.csp),
      ...this.description.tools.map(({ mcpApp }) => mcpApp?._meta?.ui?.csp),
    ];
    return policies.some(
      (csp) =>
        csp &&
        [csp.connectDomains, csp.frameDomains, csp.resourceDomains].some((list) => list?.length),
    );
  }

  async #callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    { subChatId, onProgress, meta }: ToolCallOptions = {},
  ): Promise<CallToolResult> {
    const tool = this.description.tools.find((known) => known.name === name);
    const target = this.#targets.get(name);
    if (!tool || !target) {
      throw new AppRuntimeError('TARGET_NOT_FOUND', `The application has no tool "${name}"`);
    }
    const { readOnlyHint, idempotentHint } = tool.annotations ?? {};
    const chat = subChatId !== undefined && { chat: { id: subChatId } };
    const trustedContext = chat && {
      ...chat,
      ...(await this.#deps.captureSession?.(this.#app.appId, chat)),
    };
    const session = trustedContext ? trustedContext.session : undefined;
    const value = await waitForToolDeadline(toolTimeoutMs, signal, (invocationSignal) =>
      this.#deps.invoke(
        target,
        'runtime.tool.invoke',
        { name, input, ...(meta && { meta }), ...(session && { session }) },
        {
          signal: invocationSignal,
          timeoutMs: toolTimeoutMs,
          isRepeatable: readOnlyHint === true || idempotentHint === true,
          ...(trustedContext && { trustedContext }),
          ...(onProgress && {
            onProgress: (progress) => {
              if (isProgress(progress)) onProgress(progress);
            },
          }),
        },
      ),
    );
    return toToolCallResult(tool, value);
  }

  async #readResource(uri: string, signal: AbortSignal): Promise<ReadResourceResult> {
    signal.throwIfAborted();
    if (!this.#deps.isCurrent()) throw resourceError('is unavailable', uri);
    const { name: serverName } = this.proxyClient;
    const formTool = this.description.tools.find((tool) => findForm(tool)?.resourceUri === uri);
    const relativePath = formTool
      ? parseA2uiResourceUri(findForm(formTool), serverName, formTool)
      : parseUiResourceUriPath(uri, serverName);
    const { content, mimeType } = await this.readUiFile(relativePath, undefined, uri);
    signal.throwIfAborted();
    if (!this.#deps.isCurrent()) throw resourceError('is unavailable', uri);
    if (formTool) {
      return { contents: [{ uri, mimeType: A2UI_MIME_TYPE, text: content.toString('utf8') }] };
    }
    const mcpApp = this.description.tools.find(
      (tool) => tool.mcpApp?.resourceUri === uri.split('?', 1)[0],
    )?.mcpApp;
    const meta = mcpApp?._meta && { _meta: { ...mcpApp._meta } };
    const facts = { uri, mimeType: mcpApp ? MCP_APP_HTML_TYPE : mimeType, ...meta };
    return {
      contents: [
        textTypes.test(mimeType)
          ? { ...facts, text: content.toString('utf8') }
          : { ...facts, blob: content.toString('base64') },
      ],
    };
  }
}

/** Returns the form that a tool declares for its results. */
function findForm(tool: AppTool): { resourceUri?: unknown } | undefined {
  const ui = tool._meta?.ui;
  return isA2uiToolMetadata(ui, { ...tool }) ? (ui as { resourceUri: string }) : undefined;
}

/** Maps each tool to the part of the application that implements it. */
function indexToolTargets(
  { manifest }: InstalledApp,
  tools: readonly AppTool[],
): ReadonlyMap<string, InvocationTarget> {
  return new Map(
    tools.map(({ name, owner }): [string, InvocationTarget] => {
      if (owner.kind === 'main') return [name, { kind: 'main' }];
      if (manifest.runtime.service && owner.serviceId === APP_SERVICE_ID) return [name, owner];
      const message = `Desk Component tool references an undeclared service: ${name}`;
      throw new AppStructureError(message);
    }),
  );
}

function isProgress(value: unknown): value is { progress: number } {
  return typeof (value as { progress?: unknown } | null)?.progress === 'number';
}

function viewUnavailable(): AppStructureError {
  return new AppStructureError('NKAPP main View is unavailable');
}
