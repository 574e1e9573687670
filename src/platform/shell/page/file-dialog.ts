import type { FileFilter, PageShell } from '../api.ts';
import type { DialogKit } from './dialog-kit.ts';
import type { showMessage } from './message-dialog.ts';

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  /** The modification time, formatted for display. */
  modified: string;
}

export interface FolderListing {
  path: string;
  parent: string;
  entries: FolderEntry[];
  /** The entry to preselect when the request named a file. */
  selected?: string;
}

export interface FileTexts {
  title: string;
  choose: string;
  cancel: string;
  up: string;
  path: string;
  name: string;
  newFolder: string;
  create: string;
  empty: string;
  /** The question that asks whether `{name}` may be replaced. */
  replace: string;
  replaceButton: string;
  fileType: string;
  /** The warning before the home directory, or a folder above it, is chosen. */
  wholeHome: string;
  wholeHomeDetail: string;
  wholeHomeButton: string;
}

export interface FileRequest {
  /** The IPC channel from which the dialog gets folder listings. */
  channel: string;
  kind: 'file' | 'folder' | 'save';
  many: boolean;
  name: string;
  start: string;
  home: string;
  filters: FileFilter[];
  places: { name: string; path: string }[];
  texts: FileTexts;
}

/**
 * Shows the file dialog and returns the chosen paths. This function is serialised for pages and may reference
 * nothing outside itself.
 */
export function chooseFiles(
  kit: DialogKit,
  tools: { shell: PageShell; showMessage: typeof showMessage },
  request: FileRequest,
): Promise<string[]> {
  const { element } = kit;
  const { kind, many, texts, filters } = request;
  let listing: FolderListing = { path: request.start, parent: '/', entries: [] };
  let lastLoad = 0;
  let shown: FolderEntry[] = [];
  const selected = new Set<FolderEntry>();
  let anchor = 0;
  let finish: (paths: string[]) => void;

  const pathField = element('input', {
    className: 'wide',
    ariaLabel: texts.path,
    spellcheck: false,
  });
  const nameField = element('input', {
    className: 'wide',
    ariaLabel: texts.name,
    value: request.name,
    autofocus: kind === 'save',
  });
  const filterField = element(
    'select',
    { hidden: filters.length === 0, ariaLabel: texts.fileType, onchange: () => render() },
    ...filters.map(({ name }) => element('option', { textContent: name })),
  );
  const list = element('div', {
    className: 'list',
    role: 'listbox',
    autofocus: kind !== 'save',
    tabIndex: 0,
    ariaLabel: texts.title,
  });
  const problem = element('p', { className: 'quiet', role: 'status' });
  const choose = element('button', { className: 'main', textContent: texts.choose });

  function onEnter(field: HTMLInputElement, act: () => void): void {
    field.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      // Otherwise the key would also activate the button of the confirmation that opens next.
      event.preventDefault();
      act();
    });
  }

  const folderOf = (): string => (listing.path.endsWith('/') ? listing.path : `${listing.path}/`);

  async function load(operation: 'list' | 'create', path: string): Promise<void> {
    const number = ++lastLoad;
    let found: unknown;
    let failure = '';
    try {
      found = await tools.shell.invoke(request.channel, operation, path);
    } catch (error) {
      failure = (error as Error).message;
    }
    // The user navigated elsewhere while this listing was loading.
    if (number !== lastLoad) return;
    problem.textContent = failure;
    if (!found) return;
    listing = found as FolderListing;
    pathField.value = listing.path;
    render();
  }

  function matchesFilter({ name, isFolder }: FolderEntry): boolean {
    const extensions = filters[filterField.selectedIndex]?.extensions;
    if (isFolder || !extensions || extensions.includes('*')) return true;
    return extensions.some((extension) =>
      name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
    );
  }

  function render(): void {
    const entries = listing.entries.filter(matchesFilter);
    // Files help to recognize a folder. They are listed last, so the indexes of `shown` are those of the rows.
    shown = entries.filter((entry) => kind !== 'folder' || entry.isFolder);
    selected.clear();
    list.replaceChildren(
      ...entries.map((entry, index) =>
        element(
          'div',
          index < shown.length
            ? {
                role: 'option',
                onclick: (event) => select(index, event),
                ondblclick: () => (entry.isFolder ? void load('list', entry.path) : void accept()),
              }
            : { role: 'option', ariaDisabled: 'true' },
          element('span', {}, kit.icon(entry.isFolder ? 'folder' : 'file'), entry.name),
          element('span', { className: 'quiet', textContent: entry.modified }),
        ),
      ),
    );
    if (entries.length === 0) {
      list.append(element('div', { role: 'option', ariaDisabled: 'true' }, texts.empty));
    }
    const wanted = shown.findIndex((entry) => entry.name === listing.selected);
    if (wanted >= 0) select(wanted);
    else mark();
  }

  function select(
    index: number,
    keys: { ctrlKey?: boolean; metaKey?: boolean; shiftKey?: boolean } = {},
  ) {
    const entry = shown[index];
    if (!entry) return;
    const isAdded = many && (keys.ctrlKey || keys.metaKey);
    if (many && keys.shiftKey) {
      selected.clear();
      const [from, to] = [anchor, index].toSorted((a, b) => a - b) as [number, number];
      for (const between of shown.slice(from, to + 1)) selected.add(between);
    } else {
      const wasSelected = selected.has(entry);
      if (!isAdded) selected.clear();
      if (isAdded && wasSelected) selected.delete(entry);
      else selected.add(entry);
      anchor = index;
    }
    if (!entry.isFolder) nameField.value = entry.name;
    mark();
    list.children[index]?.scrollIntoView({ block: 'nearest' });
  }

  function mark(): void {
    shown.forEach((entry, index) => {
      list.children[index]!.ariaSelected = String(selected.has(entry));
    });
    choose.disabled =
      kind === 'save' ? nameField.value.trim() === '' : kind === 'file' && selected.size === 0;
  }

  async function accept(): Promise<void> {
    const [first] = selected;
    if (kind === 'save') return acceptName();
    if (kind === 'file' && first?.isFolder) return load('list', first.path);
    const paths = Array.from(selected, (entry) => entry.path);
    if (paths.length === 0) paths.push(listing.path);
    if (kind === 'folder' && paths.some(containsHome) && !(await confirmWholeHome())) return;
    finish(paths);
  }

  function containsHome(folder: string): boolean {
    const normalize = (path: string): string => path.replaceAll('\\', '/').replace(/\/?$/, '/');
    return normalize(request.home).startsWith(normalize(folder));
  }

  async function confirmWholeHome(): Promise<boolean> {
    // Cancel is the default button, so that pressing Enter twice does not skip the warning.
    const buttons = [texts.cancel, texts.wholeHomeButton];
    const warning = { text: texts.wholeHome, detail: texts.wholeHomeDetail, buttons, cancel: 0 };
    return (await tools.showMessage(kit, { ...warning, isAlert: true })) === 1;
  }

  async function acceptName(): Promise<void> {
    const extensions = filters[filterField.selectedIndex]?.extensions ?? ['*'];
    let name = nameField.value.trim();
    const isNamed = extensions.some(
      (extension) =>
        extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
    );
    if (!isNamed) name += `.${extensions[0]}`;
    const file = folderOf() + name;
    // The list lacks hidden files, new ones, and those of another folder that the name leads to.
    const isTaken = await tools.shell.invoke(request.channel, 'list', file).then(
      () => true,
      () => false,
    );
    if (isTaken) {
      const question = {
        isAlert: true,
        text: texts.replace.replace('{name}', () => name),
        cancel: 1,
      };
      const buttons = [texts.replaceButton, texts.cancel];
      if ((await tools.showMessage(kit, { ...question, buttons })) === 1) return;
    }
    finish([file]);
  }

  async function addFolder(): Promise<void> {
    const name = await kit.open({
      cancelled: '',
      fill(dialog, settle) {
        const field = element('input', { autofocus: true, ariaLabel: texts.newFolder });
        onEnter(field, () => settle(field.value.trim()));
        dialog.append(
          element('h1', { textContent: texts.newFolder }),
          field,
          element(
            'div',
            { className: 'end' },
            element('button', {
              className: 'main',
              textContent: texts.create,
              onclick: () => settle(field.value.trim()),
            }),
            element('button', { textContent: texts.cancel, onclick: () => settle('') }),
          ),
        );
      },
    });
    if (name) await load('create', folderOf() + name);
  }

  list.onkeydown = (event) => {
    const steps: Record<string, number> = {
      ArrowDown: 1,
      ArrowUp: -1,
      Home: -Infinity,
      End: Infinity,
    };
    const step = steps[event.key];
    const current = shown.findIndex((entry) => selected.has(entry));
    if (step !== undefined) select(Math.min(Math.max(current + step, 0), shown.length - 1));
    else if (event.key === 'Backspace') void load('list', listing.parent);
    else if (event.key === 'Enter' && shown[current]?.isFolder)
      void load('list', shown[current].path);
    else if (event.key === 'Enter') void accept();
    else return;
    event.preventDefault();
  };
  onEnter(pathField, () => void load('list', pathField.value));
  onEnter(nameField, () => void accept());
  nameField.oninput = mark;
  choose.onclick = () => void accept();

  return kit.open<string[]>({
    cancelled: [],
    fill(dialog, settle) {
      finish = settle;
      const places = request.places.map(({ name, path }) =>
        element('button', { textContent: name, onclick: () => void load('list', path) }),
      );
      dialog.append(
        element('h1', { textContent: texts.title }),
        element(
          'div',
          { className: 'row' },
          element(
            'button',
            {
              ariaLabel: texts.up,
              title: texts.up,
              onclick: () => void load('list', listing.parent),
            },
            kit.icon('up'),
          ),
          pathField,
          kind === 'file'
            ? ''
            : element('button', { textContent: texts.newFolder, onclick: () => void addFolder() }),
        ),
        element(
          'div',
          { className: 'files' },
          element('div', { className: 'places' }, ...places),
          list,
        ),
        problem,
        element('div', { className: 'row' }, kind === 'save' ? nameField : '', filterField),
        element(
          'div',
          { className: 'end' },
          choose,
          element('button', { textContent: texts.cancel, onclick: () => settle([]) }),
        ),
      );
      void load('list', request.start);
    },
  });
}
