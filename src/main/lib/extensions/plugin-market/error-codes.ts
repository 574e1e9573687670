export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    pluginMarket:
      | 'PLUGIN_INDUSTRY_METADATA_MISSING'
      | 'PLUGIN_INSTALL_DECLINED'
      | 'PLUGIN_MARKET_NOT_FOUND'
      | 'PLUGIN_SELECTION_EXPIRED'
      | 'PLUGIN_SHARE_UNAVAILABLE';
  }
}
