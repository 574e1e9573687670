export const NETWORK_EVENTS = {
  /** One for each connection that was opened to a managed host. */
  HTTPDNS_CONNECTION_FINISHED: 'network_httpdns_connection_finished',
  /** Which address of a host answered, whenever that changes. */
  HTTPDNS_RESOLVED: 'network_httpdns_resolved',
  /** What the client of the HTTP-DNS service complains about. */
  HTTPDNS_DIAGNOSTIC: 'network_httpdns_diagnostic',
  HTTPDNS_POLICY_CHANGED: 'network_httpdns_policy_changed',
  MODE_CHANGED: 'network_mode_changed',
  PROXY_CHANGED: 'network_proxy_changed',
} as const;
