import type { OpenConnection } from '#platform/sandbox-network/open-connection.ts';
import { CLOSE_CODE, MAX_FRAME_BYTES } from '#shared/cloud-sessions/protocol.ts';
import { createModeContentRoutes } from './app-modes/mode-content.ts';
import { readAddressMap } from './backend.ts';
import { ConfigurationService } from './configuration/configuration-service.ts';
import { AccountService } from './account/account-service.ts';
import { AccountSettings } from './account/account-settings.ts';
import { TrustedDevices } from './account/trusted-devices.ts';
import { AgentServices } from './agent-services/agent-services.ts';
import { AnswerFeedbackService } from './answer-feedback/answer-feedback-service.ts';
import { AppMarket } from './app-market/app-market.ts';
import { BusinessPages } from './business-pages/business-pages.ts';
import { AppModeService } from './app-modes/app-mode-service.ts';
import { ConnectorMarket } from './connector-market/connector-market.ts';
import { CloudScheduler } from './cloud-scheduler/cloud-scheduler.ts';
import { createSchedulerRoutes } from './cloud-scheduler/scheduler-routes.ts';
import { controlRoutes } from './control-routes.ts';
import type { Route } from './core/call.ts';
import { FaultInjector } from './core/fault-injector.ts';
import type { InstanceLifetime } from './core/instance-lifetime.ts';
import { Router } from './core/router.ts';
import { SocketRouter } from './core/sockets.ts';
import { ComputerTasks } from './devices/computer-tasks.ts';
import { DeviceService } from './devices/device-service.ts';
import { FileTransfers } from './devices/file-transfers.ts';
import { DirectoryService } from './directory/directory-service.ts';
import { createSidebarOrderRoutes } from './directory/sidebar-order.ts';
import { ConnectorGateway } from './connector-gateway/connector-gateway.ts';
import { SkillLibrary } from './embedded-pages/skill-library.ts';
import { ExtensionMarket } from './extension-market/extension-market.ts';
import { createFeaturedListRoutes } from './extension-market/featured-lists.ts';
import { FeedbackService } from './feedback/feedback-service.ts';
import { FileStoreService } from './file-store/file-store-service.ts';
import { HttpdnsService } from './httpdns/httpdns-service.ts';
import { MarketPages } from './market-pages/market-pages.ts';
import { MemoryService } from './memory/memory-service.ts';
import { createModelActivityRoute } from './models/model-activities.ts';
import { imGatewayRoutes } from './im-gateway/im-gateway-routes.ts';
import { ModelGateway } from './models/model-gateway.ts';
import type { ModelSettings } from './models/model-server.ts';
import { Inbox } from './notification-center/inbox.ts';
import { NotificationService } from './notification-center/notification-service.ts';
import { OpenPlatform } from './open-platform/open-platform.ts';
import { NotebookService } from './knowledge-bases/notebook-service.ts';
import { SessionRoutes } from './sessions/session-routes.ts';
import { UsageService } from './usage/usage-service.ts';
import { ReferenceKitMarket } from './reference-kits/kit-market.ts';
import {
  createMarketingRoutes,
  createMarketingSiteRoutes,
  describeCampaigns,
} from './rewards/marketing.ts';
import { readMarketing } from './rewards/marketing-file.ts';
import { describeMerchants, MerchantGateway } from './shops/merchant-gateway.ts';
import { readMerchants } from './shops/merchants-file.ts';
import { MediaService } from './media/media-service.ts';
import { QuestionnaireService } from './questionnaires/questionnaire-service.ts';
import { OrganisationMarket } from './organisation-market/organisation-market.ts';
import { PagesService } from './pages/pages-service.ts';
import { PhoneService } from './phone/phone-service.ts';
import type { TaskRunner } from './sessions/runner.ts';
import { SessionService } from './sessions/session-service.ts';
import { type SessionHeartbeat, SessionSockets } from './sessions/session-sockets.ts';
import type { SessionFiles } from './sessions/session-store.ts';
import { SlotService } from './scheduled-tasks/slot-service.ts';
import { Accounts, type AccountsOptions } from './sign-in/accounts.ts';
import type { Messenger } from './sign-in/qr-sign-in.ts';
import { SignInService } from './sign-in/sign-in-service.ts';
import { SiteSignOn } from './sign-on/site-sign-on.ts';
import { SkillHub } from './skill-hub/skill-hub.ts';
import { BackgroundTaskService } from './task-runner/background-task-service.ts';
import { ConversationService } from './space-conversations/conversation-service.ts';
import { SpaceDrive } from './space-drive/space-drive.ts';
import { SpaceService } from './spaces/space-service.ts';
import { SpeechService } from './voice/speech-service.ts';
import { VoiceTasks } from './voice/voice-tasks.ts';
import { createTextRoutes } from './texts/text-service.ts';
import { UpdateService } from './updates/update-service.ts';
import { WorkbenchMarket } from './workbench-market/workbench-market.ts';

export interface ServicesOptions extends ModelSettings, AccountsOptions {
  /** Confirms QR code scans. Without it, that way to sign in is unavailable. */
  messenger?: Messenger;
  /** Holds the built agent program, which runs tasks in the background unless there is a `taskRunner`. */
  agentFolder?: string;
  /** Tests lead the agents' connections to servers of their own. */
  openConnection?: OpenConnection;
  /** Enables the control routes, which require this token, and the request log. */
  controlToken?: string;
  /** The key (PEM) that signs releases. Defaults to that of the build. */
  updatePublicKey?: string;
  /** Runs the tasks that go on while the application is closed. Without one, none can start. */
  taskRunner?: TaskRunner;
  /** Answers the instances that want to take this one's place. */
  lifetime?: Pick<InstanceLifetime, 'route'>;
  /** Tests end the writes of sessions, and shorten the times of their sockets. */
  sessionFiles?: SessionFiles;
  sessionHeartbeat?: SessionHeartbeat;
}

export interface Services {
  router: Router;
  /** Answers for the websites, which anybody on this computer can open. */
  siteRouter: Router;
  sockets: SocketRouter;
  sessions: SessionService;
  devices: DeviceService;
  phones: PhoneService;
  spaces: SpaceService;
  spaceDrive: SpaceDrive;
  inbox: Inbox;
  accounts: Accounts;
  accountSettings: AccountSettings;
  notifications: NotificationService;
  trustedDevices: TrustedDevices;
  configuration: ConfigurationService;
  httpdns: HttpdnsService;
  organisationMarket: OrganisationMarket;
  appMarket: AppMarket;
  models: ModelGateway;
  faultInjector: FaultInjector;
  /** Starts tasks at set times. */
  schedules: CloudScheduler;
  /** Returns promises that resolve when the running tasks and the answers to the application end. */
  listTurns: () => readonly Promise<void>[];
  /** Ends what runs in the background. */
  close: () => Promise<void>;
}

/** Creates the services. A new service adds its module and its routes here. */
export function createServices(options: ServicesOptions): Services {
  const accounts = new Accounts(options);
  const marketing = readMarketing(options.folder);
  const merchants = readMerchants(options.folder);
  const configuration = new ConfigurationService({
    ...options,
    accounts,
    values: describeMerchants(merchants, marketing && describeCampaigns(marketing)),
  });
  const settings = new AccountSettings(options);
  const usage = new UsageService({ ...options, accounts, settings });
  const appModes = new AppModeService({ ...options, accounts, configuration });
  const notifications = new NotificationService({ accounts });
  const trustedDevices = new TrustedDevices({ accounts, settings, notifications });
  const models = new ModelGateway({ ...options, usage, accounts });
  const httpdns = new HttpdnsService(options);
  const pages = new PagesService({
    ...options,
    accounts,
    findPort: () => Object.values(readAddressMap(options.folder)?.hosts ?? {})[0],
  });
  const connectorGateway = new ConnectorGateway({ ...options, accounts });
  const connectorMarket = new ConnectorMarket({
    accounts,
    listConfigured: connectorGateway.listHubConnectors,
  });
  const extensionMarket = new ExtensionMarket({ ...options, accounts });
  const skillLibrary = new SkillLibrary({
    listOffers: () => extensionMarket.catalogs.find(({ type }) => type === 'skill')?.items ?? [],
  });
  const sites = new MarketPages({ others: pages.sites });
  const businessPages = new BusinessPages({ ...options, accounts });
  const siteSignOn = new SiteSignOn({ accounts });
  const organisationMarket = new OrganisationMarket({
    ...options,
    accounts,
    issueTicket: (identity) => businessPages.signIn.issueTicket(identity),
  });
  const appMarket = new AppMarket({
    ...options,
    accounts,
    readPlatform: () => openPlatform.listings,
  });
  const openPlatform = new OpenPlatform({ ...options, accounts, releases: appMarket.releases });
  const faultInjector = new FaultInjector();
  const backgroundTasks = new BackgroundTaskService({
    ...options,
    accounts,
    extensions: extensionMarket,
    connectors: connectorMarket,
    pages,
    handle: (request, response) => void router.handle(request, response, true),
    getSessions: () => sessions,
    prepareSpace: (session, folders) => conversations.prepareAgent(session, folders),
    hasPhones: (identityId) => phones.hasPhones(identityId),
    hasSchedules: (identityId) =>
      schedules.store
        .list()
        .some((one) => one.identityId === identityId && schedules.nextRunOf(one) !== null),
  });
  const devices = new DeviceService({ ...options, accounts });
  const computerTasks = new ComputerTasks(devices);
  const sessions = new SessionService({
    taskRunner: options.agentFolder === undefined ? undefined : backgroundTasks.runner,
    ...options,
  });
  const schedules = new CloudScheduler({
    ...options,
    accounts,
    sessions,
    assertResources: (prompt) => backgroundTasks.assertResources(prompt),
  });
  const sessionSockets = new SessionSockets({
    accounts,
    sessions,
    computerTasks,
    ...options.sessionHeartbeat,
  });
  const directory = new DirectoryService({ ...options, accounts, devices, sessions });
  const transfers = new FileTransfers({ ...options, accounts, devices });
  const inbox = new Inbox({ ...options, accounts, devices });
  const feedback = new FeedbackService({ ...options, accounts });
  const phones = new PhoneService({
    ...options,
    accounts,
    devices,
    sessions,
    transfers,
    inbox,
    feedback,
  });
  const spaces = new SpaceService({ ...options, accounts });
  const spaceDrive = new SpaceDrive({ ...options, accounts, spaces });
  const conversations = new ConversationService({
    ...options,
    accounts,
    devices,
    sessions,
    schedules,
    spaces,
    drive: spaceDrive,
    findObstacle: () => backgroundTasks.findObstacle(),
  });
  conversations.resume();
  const speech = new SpeechService({ ...options, accounts });
  const voiceTasks = new VoiceTasks({ ...options, devices, speech });
  const sockets = new SocketRouter(
    [...sessionSockets.routes, ...devices.socketRoutes, ...speech.socketRoutes],
    { maxFrameBytes: MAX_FRAME_BYTES, closeCode: CLOSE_CODE.SERVER_RESTART },
  );
  const services = {
    accounts,
    accountSettings: settings,
    notifications,
    trustedDevices,
    configuration,
    httpdns,
    organisationMarket,
    appMarket,
    models,
    faultInjector,
    sockets,
    sessions,
    devices,
    inbox,
    phones,
    spaces,
    spaceDrive,
    schedules,
    listTurns: () => [...backgroundTasks.runner.turns, ...models.answers],
    close: async () => {
      schedules.dispose();
      directory.close();
      await phones.close();
      transfers.close();
      await sockets.close();
      speech.close();
      voiceTasks.close();
      conversations.close();
      await sessions.dispose();
      spaces.close();
    },
  };
  const routes: Route[] = [
    { method: 'HEAD', path: '/algo/api/v1/ping', handle: () => ({}) },
    ...new SignInService(accounts, options.messenger).routes,
    ...imGatewayRoutes,
    ...configuration.routes,
    ...new AccountService({ accounts, settings, usage, appModes }).routes,
    ...appModes.routes,
    ...createModeContentRoutes(),
    createModelActivityRoute({ accounts, configuration }),
    ...createFeaturedListRoutes({ accounts, configuration }),
    ...usage.routes,
    ...notifications.routes,
    ...trustedDevices.routes,
    ...httpdns.routes,
    ...new MediaService({ ...options, accounts }).routes,
    ...speech.routes,
    ...pages.routes,
    ...new FileStoreService({ ...options, accounts }).routes,
    ...new NotebookService({ ...options, accounts }).routes,
    ...new MemoryService({ ...options, accounts }).routes,
    ...new AnswerFeedbackService({ ...options, accounts }).routes,
    ...feedback.routes,
    ...new QuestionnaireService({ ...options, accounts, accountSettings: settings }).routes,
    ...new SlotService({ accounts }).routes,
    ...new SessionRoutes({ sessions, accounts, computerTasks }).routes,
    ...devices.routes,
    ...directory.routes,
    ...createSidebarOrderRoutes({ ...options, accounts, devices }),
    ...transfers.routes,
    ...inbox.routes,
    ...phones.routes,
    ...spaces.routes,
    ...spaceDrive.routes,
    ...conversations.routes,
    ...createSchedulerRoutes(schedules, accounts),
    ...new AgentServices({ ...options, accounts }).routes,
    ...connectorGateway.routes,
    ...connectorMarket.routes,
    ...organisationMarket.routes,
    ...extensionMarket.routes,
    ...appMarket.routes,
    ...openPlatform.routes,
    ...new WorkbenchMarket({ ...options, accounts }).routes,
    ...new ReferenceKitMarket({ ...options, accounts }).routes,
    ...(marketing ? createMarketingRoutes(marketing, { ...options, accounts, settings }) : []),
    ...(merchants ? new MerchantGateway(merchants, { ...options, accounts }).routes : []),
    ...businessPages.routes,
    ...siteSignOn.routes,
    ...new SkillHub({
      ...options,
      accounts,
      catalogs: [connectorMarket.catalog, ...extensionMarket.catalogs],
    }).routes,
    ...backgroundTasks.routes,
    ...(options.lifetime ? [options.lifetime.route] : []),
    ...createTextRoutes(options),
    ...new UpdateService({ ...options, accounts }).routes,
    ...models.routes,
  ];
  const { controlToken } = options;
  const router = controlToken
    ? new Router([...routes, ...controlRoutes(services, controlToken)], { faultInjector, sites })
    : new Router(routes, { sites });
  const siteRoutes = [
    ...businessPages.siteRoutes,
    ...skillLibrary.siteRoutes,
    ...siteSignOn.siteRoutes,
    ...(marketing ? createMarketingSiteRoutes(marketing, { ...options, accounts, settings }) : []),
  ];
  const siteRouter = new Router(siteRoutes, { isPublic: true });
  return { ...services, router, siteRouter };
}
