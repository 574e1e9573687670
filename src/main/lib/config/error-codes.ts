export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    config:
      | 'DEVICE_ENVIRONMENT_UNREADABLE'
      | 'FLICKO_TEST_TICKET_MISSING'
      | 'MODEL_GATEWAY_ADDRESS_INVALID';
  }
}
