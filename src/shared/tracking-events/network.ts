export const NETWORK_EVENTS = Object.freeze({
  /** Sent when an agent's message stream starts and when it ends. */
  STREAM_LIFECYCLE: 'network_stream_lifecycle',
  /** Sent for each connection that is opened to a managed host. */
  HTTPDNS_CONNECTION_FINISHED: 'network_httpdns_connection_finished',
  /** Sent when the address that serves a host changes. */
  HTTPDNS_RESOLVED: 'network_httpdns_resolved',
  /** Sent for a warning of the HTTP-DNS client. */
  HTTPDNS_DIAGNOSTIC: 'network_httpdns_diagnostic',
  HTTPDNS_POLICY_CHANGED: 'network_httpdns_policy_changed',
  MODE_CHANGED: 'network_mode_changed',
  PROXY_CHANGED: 'network_proxy_changed',
} as const);
