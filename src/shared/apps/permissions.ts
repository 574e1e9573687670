/** Who may use a capability: any application, those of the product's maker, or only its own parts. */
export type AppExposure = 'public' | 'first-party' | 'private';

/** What an application's origin entitles it to. Only a verified origin gives more than "public". */
export type AppTrustLevel = AppExposure;

/** The places in which application code runs: its Main, its services and its views. */
export type AppEnvironment = 'main' | 'service' | 'ui';

export type ApplicationKind = 'nuvikwork-app';

export interface AppPermission {
  /** A configuration changes how the application runs. A capability can also be called. */
  readonly kind: 'capability' | 'configuration';
  readonly environments: readonly AppEnvironment[];
  readonly applicationKinds: readonly ApplicationKind[];
  readonly exposure: AppExposure;
}

const applicationKinds = ['nuvikwork-app'] as const;

/** Lets an application take part in the turns of its own agent. */
export const AGENT_HOOKS_PERMISSION = 'agent.hooks';

/** Lets an application give its own agents servers that the user agrees to. */
export const AGENT_CONNECTORS_PERMISSION = 'agent.connectors';

/** Lets an application install and remove others. */
export const PACKAGES_PERMISSION = 'packages.manage';

/** The permissions that a manifest can ask for. */
export const appPermissions: Readonly<Record<string, AppPermission>> = {
  [AGENT_HOOKS_PERMISSION]: {
    kind: 'configuration',
    environments: ['main', 'service'],
    applicationKinds,
    exposure: 'public',
  },
  [AGENT_CONNECTORS_PERMISSION]: {
    kind: 'capability',
    environments: ['main', 'service'],
    applicationKinds,
    exposure: 'public',
  },
  /** The user's own tasks, which hold more than the application has produced. */
  'sessions.native': {
    kind: 'capability',
    environments: ['main', 'service'],
    applicationKinds,
    exposure: 'first-party',
  },
  'scheduledTasks.manage': {
    kind: 'capability',
    environments: ['main', 'service'],
    applicationKinds,
    exposure: 'public',
  },
  [PACKAGES_PERMISSION]: {
    kind: 'capability',
    environments: ['main'],
    applicationKinds,
    exposure: 'first-party',
  },
};

/** Permissions that only manifests of version 2 may ask for. */
export const legacyChatPermissions: readonly string[] = [
  'chat.input.write',
  'chat.messages.submit',
];

/** Tests whether an application of this trust level may use what has this exposure. */
export function isExposedTo(trustLevel: AppTrustLevel, exposure: AppExposure): boolean {
  if (exposure === 'public') return true;
  return trustLevel === 'private' || trustLevel === exposure;
}
