import type {
  ActionQuestion,
  NavigationQuestion,
  PagePreferenceUpdate,
  QuestionAnswer,
  SettledQuestion,
} from '../app-connectors/self-control.ts';

/** The requests with which pages answer the questions of agents. They return whether the answer came in time. */
export interface SelfControlRequests {
  'devizovev-connector:navigation-confirmation-response': (answer: QuestionAnswer) => boolean;
  'devizovev-connector:mcp-config-confirmation-response': (answer: QuestionAnswer) => boolean;
}

export interface SelfControlEvents {
  'devizovev-connector:navigation-confirmation': NavigationQuestion | SettledQuestion;
  'devizovev-connector:mcp-config-confirmation': ActionQuestion | SettledQuestion;
  'devizovev-connector:update-preference': PagePreferenceUpdate;
}
