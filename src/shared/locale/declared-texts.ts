/** The features that keep their texts beside their other shared code, one line each. */
export * as apps from '#shared/apps/texts.ts';
export * as embeddedApps from '#shared/embedded-apps/texts.ts';
export * as openPlatform from '#shared/apps/open-platform-texts.ts';
export * as pages from '#shared/pages/texts.ts';
export * as appWindow from '#shared/apps/window-texts.ts';
export * as notificationCenter from '#shared/notification-center/texts.ts';
export * as phone from '#shared/phone/texts.ts';
export * as backgroundTasks from '#shared/cloud-tasks/screen-texts.ts';
export * as remoteControl from '#shared/device-sync/remote-control-texts.ts';
export * as serviceTools from '#shared/cli-connectors/service-tool-texts.ts';
export * as feltoTool from '#shared/cli-connectors/felto-texts.ts';
export * as addedTools from '#shared/cli-connectors/package-texts.ts';
export * as commandTools from '#shared/cli-connectors/road-texts.ts';
export * as workspaceToolAccount from '#shared/cli-connectors/kpw-account-texts.ts';
