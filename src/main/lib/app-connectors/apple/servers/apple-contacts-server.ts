import * as z from 'zod';
import { jxa } from '../jxa/script.ts';
import { AppleMcpServer, type AppleServerDeps, defineAppleTool } from './apple-mcp-server.ts';
import { limitInput, pageInput, requiredText } from './tool-inputs.ts';

const application = jxa`const app = Application("Contacts");`;
const describePerson = jxa`const values = (items) => items().map((item) => item.value());
const describe = (person) => ({
  name: read(() => person.name()),
  organization: read(() => person.organization()),
  jobTitle: read(() => person.jobTitle()),
  emails: read(() => values(person.emails)),
  phones: read(() => values(person.phones)),
});`;

export class AppleContactsMcpServer extends AppleMcpServer {
  protected readonly tools = {
    list_contacts: defineAppleTool({
      description: 'List the contacts',
      input: z.strictObject(pageInput),
      isReadOnly: true,
      run: ({ limit, offset }) =>
        this.run(jxa`${application}
${describePerson}
return app.people().slice(${offset}, ${offset + limit}).map(describe);`),
    }),
    search_contacts: defineAppleTool({
      description: 'Find contacts by a part of their name or organisation',
      input: z.strictObject({ query: requiredText, ...limitInput }),
      isReadOnly: true,
      run: ({ query, limit }) =>
        this.run(jxa`${application}
${describePerson}
const matches = { _or: [{ name: { _contains: ${query} } }, { organization: { _contains: ${query} } }] };
return app.people.whose(matches)().slice(0, ${limit}).map(describe);`),
    }),
    get_contact: defineAppleTool({
      description: "Read a contact's details, with addresses and notes",
      input: z.strictObject({ name: requiredText }),
      isReadOnly: true,
      run: ({ name }) =>
        this.run(jxa`${application}
${describePerson}
const people = app.people.whose({ name: ${name} })();
if (people.length === 0) throw new Error(${`Contact not found: ${name}`});
const person = people[0];
return {
  ...describe(person),
  addresses: read(() => person.addresses().map((address) => address.formattedAddress())),
  birthday: read(() => person.birthDate()),
  notes: read(() => person.note()),
};`),
    }),
    list_groups: defineAppleTool({
      description: 'List the contact groups',
      input: z.strictObject({}),
      isReadOnly: true,
      run: () =>
        this.run(jxa`${application}
return app.groups().map((group) => ({ name: group.name(), count: read(() => group.people.length) }));`),
    }),
    create_contact: defineAppleTool({
      description: 'Create a contact',
      input: z.strictObject({
        firstName: requiredText,
        lastName: z.string().optional(),
        organization: z.string().optional(),
        jobTitle: z.string().optional(),
        email: z.email().optional(),
        phone: z.string().optional(),
        notes: z.string().optional(),
      }),
      run: ({ firstName, lastName, organization, jobTitle, email, phone, notes }) =>
        this.run(jxa`${application}
const person = app.Person({ firstName: ${firstName} });
app.people.push(person);
${lastName ? jxa`person.lastName = ${lastName};` : undefined}
${organization ? jxa`person.organization = ${organization};` : undefined}
${jobTitle ? jxa`person.jobTitle = ${jobTitle};` : undefined}
${email ? jxa`person.emails.push(app.Email({ label: "work", value: ${email} }));` : undefined}
${phone ? jxa`person.phones.push(app.Phone({ label: "work", value: ${phone} }));` : undefined}
${notes ? jxa`person.note = ${notes};` : undefined}
app.save();
return { success: true, name: read(() => person.name()) };`),
    }),
  };

  constructor(deps: AppleServerDeps) {
    const description = 'Apple Contacts integration for managing contacts on macOS';
    super({ appName: 'Contacts', name: 'builtin_apple_contacts', description }, deps);
  }
}
