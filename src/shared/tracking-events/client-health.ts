/** When the memory of the application's processes is measured. */
export const clientHealthScenes = ['login_page', 'after_login'] as const;
export type ClientHealthScene = (typeof clientHealthScenes)[number];

export const CLIENT_HEALTH_EVENTS = Object.freeze({
  /** Once a day while the application runs. */
  STABILITY: 'client_health_stability',
  MEMORY: Object.freeze({
    login_page: 'client_health_memory_login_page',
    after_login: 'client_health_memory_after_login',
  } satisfies Record<ClientHealthScene, string>),
} as const);
