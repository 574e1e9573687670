export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    pluginConnectors: 'IDENTITY_CONNECTOR_EXPLICIT_CONFIG_REQUIRED';
  }
}
