import { createContext, use } from 'react';

/** What the components of a form need of the form that they belong to. */
interface FormHost {
  /** Changes a value that must not be stored. */
  editSecretly: (edit: () => void) => void;
  /** Runs what a button does. Only then may the application open web sites. */
  press: (action: () => void) => void;
}

export const FormHostContext = createContext<FormHost | undefined>(undefined);

export function useFormHost(): FormHost {
  const host = use(FormHostContext);
  if (!host) throw new Error('This component must be rendered inside of a form');
  return host;
}
