export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    whatsappChannel:
      /** A credentials file is still being written, so the account's files must stay. */
      | 'IDENTITY_CREDENTIAL_CLOSE_INCOMPLETE'
      | 'WHATSAPP_ADD_ON_INSTALLATION_FAILED'
      | 'WHATSAPP_ADD_ON_MISSING'
      /** Installing the add-on needs npm, which was not found. */
      | 'WHATSAPP_ADD_ON_NPM_MISSING';
  }
}
