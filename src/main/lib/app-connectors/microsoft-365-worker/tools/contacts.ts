import type { Contact } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { graphPath, quote } from '../graph/graph-path.ts';
import { field, lines } from './text.ts';
import { createTool, formatPage, limitInput, pageInput } from './tool.ts';

const contactFields =
  'id,displayName,givenName,surname,companyName,jobTitle,emailAddresses,mobilePhone,businessPhones,homePhones';

const contactInput = {
  name: z.string().min(1).describe('Full name'),
  emails: z.array(z.email()).max(3).optional(),
  mobile_phone: z.string().optional(),
  business_phone: z.string().optional(),
  company: z.string().optional(),
  job_title: z.string().optional(),
  notes: z.string().optional(),
};

interface ContactValues {
  name?: string;
  emails?: string[];
  mobile_phone?: string;
  business_phone?: string;
  company?: string;
  job_title?: string;
  notes?: string;
}

export const contactTools = [
  createTool('ms_contacts_search', {
    description: "Find people in the user's own address book, or list all of them.",
    shape: {
      text: z.string().optional().describe('Start of a name, or an e-mail address'),
      limit: limitInput(25),
      page: pageInput,
    },
    run: async ({ text, limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<Contact>(call.openPage(page))
        : await call.graph.getPage<Contact>('/me/contacts', {
            $filter: text && toFilter(text),
            // The service cannot order what it filters by other properties.
            $orderby: text ? undefined : 'displayName',
            $select: contactFields,
            $top: limit,
          });
      return formatPage(call, found, formatContact, 'There is no such contact.');
    },
  }),

  createTool('ms_contacts_get', {
    description: 'Show everything that is known about a contact.',
    shape: { contact_id: z.string() },
    run: async ({ contact_id: id }, { graph }) => {
      const contact = await graph.get<Contact>(graphPath`/me/contacts/${id}`);
      const { businessAddress, homeAddress, birthday, personalNotes } = contact;
      return lines(
        formatContact(contact),
        field('Business address', formatAddress(businessAddress)),
        field('Home address', formatAddress(homeAddress)),
        field('Birthday', birthday?.slice(0, 10)),
        field('Notes', personalNotes),
      );
    },
  }),

  createTool('ms_contacts_create', {
    description: "Add a person to the user's address book.",
    shape: contactInput,
    run: async (input, { graph }) => {
      const contact = await graph.post<Contact>('/me/contacts', toContact(input));
      return lines('The contact was created.', field('id', contact.id));
    },
  }),

  createTool('ms_contacts_update', {
    description: 'Change a contact. What you leave out stays as it is.',
    shape: {
      contact_id: z.string(),
      ...contactInput,
      name: contactInput.name.optional(),
      business_phone: contactInput.business_phone.describe('Replaces the first one'),
    },
    run: async ({ contact_id: id, ...values }, { graph }) => {
      const path = graphPath`/me/contacts/${id}`;
      const change = toContact(values);
      if (change.businessPhones) {
        // The service replaces the whole list.
        const { businessPhones } = await graph.get<Contact>(path, { $select: 'businessPhones' });
        change.businessPhones.push(...(businessPhones ?? []).slice(1));
      }
      await graph.patch(path, change);
      return 'The contact was changed.';
    },
  }),

  createTool('ms_contacts_delete', {
    description: "Delete a person from the user's address book.",
    shape: { contact_id: z.string() },
    run: async ({ contact_id: id }, { graph }) => {
      await graph.delete(graphPath`/me/contacts/${id}`);
      return 'The contact was deleted.';
    },
    describe: async ({ contact_id: id }, { graph }) => {
      const contact = await graph.get<Contact>(graphPath`/me/contacts/${id}`);
      return { titles: [contact.displayName ?? ''] };
    },
  }),
];

function toFilter(text: string): string {
  if (text.includes('@')) return `emailAddresses/any(a:a/address eq ${quote(text)})`;
  return ['displayName', 'givenName', 'surname', 'companyName']
    .map((name) => `startswith(${name},${quote(text)})`)
    .join(' or ');
}

function formatContact(contact: Contact): string {
  const phones = [
    contact.mobilePhone,
    ...(contact.businessPhones ?? []),
    ...(contact.homePhones ?? []),
  ];
  const work = [contact.jobTitle, contact.companyName].filter(Boolean).join(', ');
  return lines(
    contact.displayName || '(no name)',
    work,
    contact.emailAddresses?.map(({ address }) => address).join(', '),
    phones.filter(Boolean).join(', '),
    field('id', contact.id),
  );
}

function formatAddress(address: Contact['businessAddress']): string {
  const { street, postalCode, city, state, countryOrRegion } = address ?? {};
  return [street, postalCode, city, state, countryOrRegion].filter(Boolean).join(', ');
}

function toContact(values: ContactValues): Contact {
  const { name, emails, mobile_phone: mobile, business_phone: business } = values;
  return {
    ...(name !== undefined && { displayName: name, ...splitName(name) }),
    ...(emails && { emailAddresses: emails.map((address) => ({ address, name: address })) }),
    ...(mobile !== undefined && { mobilePhone: mobile }),
    ...(business !== undefined && { businessPhones: business ? [business] : [] }),
    ...(values.company !== undefined && { companyName: values.company }),
    ...(values.job_title !== undefined && { jobTitle: values.job_title }),
    ...(values.notes !== undefined && { personalNotes: values.notes }),
  };
}

/** Programs sort by the surname. A name without a blank, such as a Chinese one, is kept in one piece. */
function splitName(name: string): { givenName: string; surname: string } {
  const parts = name.trim().split(/\s+/);
  const surname = parts.length > 1 ? parts.pop()! : '';
  return { givenName: parts.join(' '), surname };
}
