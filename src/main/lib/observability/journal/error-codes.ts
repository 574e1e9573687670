export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    traceExport:
      | `http_${number}`
      | 'attempt_not_due'
      | 'authentication_failed'
      | 'authentication_timeout'
      | 'diagnostic_delivery_cancelled'
      | 'diagnostic_scope_inactive'
      | 'endpoint_cooldown'
      | 'export_queue_limit'
      | 'http_timeout'
      | 'network_error'
      | 'spans_rejected';
  }
}
