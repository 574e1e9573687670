export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    slackChannel:
      /** A message names a file that is not on Slack. The bot's token must not be sent there. */
      'SLACK_FILE_ADDRESS_REFUSED' | 'SLACK_FILE_DOWNLOAD_FAILED' | 'SLACK_TOKENS_MISSING';
  }
}
