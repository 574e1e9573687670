/** The skill hub lists the public skills, plugins, expert kits and connectors. */
export const skillHubPath = '/biz/user/v1/skill-hub';
export const marketConfigPath = `${skillHubPath}/market-config`;
export const hubCategoriesPath = `${skillHubPath}/categories`;
/** Decides whether an account at another service may be connected. */
export const connectorAdmissionsPath = `${skillHubPath}/connectors/admissions`;
export const hubInstallsPath = `${skillHubPath}/installs`;

/** The path segment under which the hub lists each type of resource. */
export const hubResourceSegments = {
  skill: 'skills',
  plugin: 'plugins',
  expert_kit: 'expert-kits',
  connector: 'connectors',
} as const;

export type HubResourceType = keyof typeof hubResourceSegments;

export const hubResourceTypes = Object.keys(hubResourceSegments) as [
  HubResourceType,
  ...HubResourceType[],
];

export function hubListPath(type: HubResourceType): string {
  return `${skillHubPath}/${hubResourceSegments[type]}`;
}

export function hubDetailPath(type: HubResourceType, id: string): string {
  return `${hubListPath(type)}/${encodeURIComponent(id)}`;
}

/** The static catalogue of connectors, relative to the host of static files. */
export const staticConnectorPath = '/nuvikwork/connector';
