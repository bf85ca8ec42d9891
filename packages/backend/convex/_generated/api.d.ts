/* eslint-disable */
/**
 * Generated `api` utility.
 *
 * THIS CODE IS AUTOMATICALLY GENERATED.
 *
 * To regenerate, run `npx convex dev`.
 * @module
 */

import type {
  ApiFromModules,
  FilterApi,
  FunctionReference,
} from "convex/server";
import type * as activity from "../activity.js";
import type * as agents from "../agents.js";
import type * as channels from "../channels.js";
import type * as cliSignIn from "../cliSignIn.js";
import type * as crons from "../crons.js";
import type * as http from "../http.js";
import type * as invites from "../invites.js";
import type * as keyCalls from "../keyCalls.js";
import type * as lib_accessWords from "../lib/accessWords.js";
import type * as lib_attachmentRules from "../lib/attachmentRules.js";
import type * as lib_characters from "../lib/characters.js";
import type * as lib_durations from "../lib/durations.js";
import type * as lib_emailAddresses from "../lib/emailAddresses.js";
import type * as lib_harnesses from "../lib/harnesses.js";
import type * as lib_machineRules from "../lib/machineRules.js";
import type * as lib_mentionTokens from "../lib/mentionTokens.js";
import type * as lib_mentionables from "../lib/mentionables.js";
import type * as lib_mentions from "../lib/mentions.js";
import type * as lib_pairCodes from "../lib/pairCodes.js";
import type * as lib_permissionModes from "../lib/permissionModes.js";
import type * as lib_plainWords from "../lib/plainWords.js";
import type * as lib_repos from "../lib/repos.js";
import type * as lib_scopes from "../lib/scopes.js";
import type * as lib_span from "../lib/span.js";
import type * as linkPreviews from "../linkPreviews.js";
import type * as live from "../live.js";
import type * as mail from "../mail.js";
import type * as members from "../members.js";
import type * as messageJobs from "../messageJobs.js";
import type * as messages from "../messages.js";
import type * as model_activity_activity from "../model/activity/activity.js";
import type * as model_activity_tables from "../model/activity/tables.js";
import type * as model_agents_agents from "../model/agents/agents.js";
import type * as model_agents_deliveries from "../model/agents/deliveries.js";
import type * as model_agents_keys from "../model/agents/keys.js";
import type * as model_agents_tables from "../model/agents/tables.js";
import type * as model_base64url from "../model/base64url.js";
import type * as model_call_argumentWords from "../model/call/argumentWords.js";
import type * as model_call_arguments from "../model/call/arguments.js";
import type * as model_call_catalogue from "../model/call/catalogue.js";
import type * as model_call_credentials from "../model/call/credentials.js";
import type * as model_call_index from "../model/call/index.js";
import type * as model_call_inputSchema from "../model/call/inputSchema.js";
import type * as model_call_realms from "../model/call/realms.js";
import type * as model_call_refuse from "../model/call/refuse.js";
import type * as model_call_roomFunction from "../model/call/roomFunction.js";
import type * as model_call_wrappers from "../model/call/wrappers.js";
import type * as model_channels_access from "../model/channels/access.js";
import type * as model_channels_callQuality from "../model/channels/callQuality.js";
import type * as model_channels_direct from "../model/channels/direct.js";
import type * as model_channels_directRuns from "../model/channels/directRuns.js";
import type * as model_channels_heads from "../model/channels/heads.js";
import type * as model_channels_listing from "../model/channels/listing.js";
import type * as model_channels_making from "../model/channels/making.js";
import type * as model_channels_membership from "../model/channels/membership.js";
import type * as model_channels_names from "../model/channels/names.js";
import type * as model_channels_places from "../model/channels/places.js";
import type * as model_channels_readStates from "../model/channels/readStates.js";
import type * as model_channels_tables from "../model/channels/tables.js";
import type * as model_channels_typing from "../model/channels/typing.js";
import type * as model_channels_unread from "../model/channels/unread.js";
import type * as model_http_answers from "../model/http/answers.js";
import type * as model_http_appLinkPages from "../model/http/appLinkPages.js";
import type * as model_http_callRoutes from "../model/http/callRoutes.js";
import type * as model_http_fileLinks from "../model/http/fileLinks.js";
import type * as model_http_fileRoute from "../model/http/fileRoute.js";
import type * as model_http_signInRoutes from "../model/http/signInRoutes.js";
import type * as model_http_site from "../model/http/site.js";
import type * as model_http_tables from "../model/http/tables.js";
import type * as model_invites_accepting from "../model/invites/accepting.js";
import type * as model_invites_issuing from "../model/invites/issuing.js";
import type * as model_invites_mailing from "../model/invites/mailing.js";
import type * as model_invites_rules from "../model/invites/rules.js";
import type * as model_invites_tables from "../model/invites/tables.js";
import type * as model_joined_tables from "../model/joined/tables.js";
import type * as model_members_joining from "../model/members/joining.js";
import type * as model_members_leaving from "../model/members/leaving.js";
import type * as model_members_members from "../model/members/members.js";
import type * as model_members_presence from "../model/members/presence.js";
import type * as model_members_reader from "../model/members/reader.js";
import type * as model_members_roles from "../model/members/roles.js";
import type * as model_members_tables from "../model/members/tables.js";
import type * as model_messages_access from "../model/messages/access.js";
import type * as model_messages_alerts from "../model/messages/alerts.js";
import type * as model_messages_attachments from "../model/messages/attachments.js";
import type * as model_messages_content from "../model/messages/content.js";
import type * as model_messages_deleting from "../model/messages/deleting.js";
import type * as model_messages_editing from "../model/messages/editing.js";
import type * as model_messages_handing from "../model/messages/handing.js";
import type * as model_messages_html from "../model/messages/html.js";
import type * as model_messages_listing from "../model/messages/listing.js";
import type * as model_messages_mentions from "../model/messages/mentions.js";
import type * as model_messages_namedWork from "../model/messages/namedWork.js";
import type * as model_messages_paging from "../model/messages/paging.js";
import type * as model_messages_pins from "../model/messages/pins.js";
import type * as model_messages_postKeys from "../model/messages/postKeys.js";
import type * as model_messages_posting from "../model/messages/posting.js";
import type * as model_messages_reactions from "../model/messages/reactions.js";
import type * as model_messages_saying from "../model/messages/saying.js";
import type * as model_messages_search from "../model/messages/search.js";
import type * as model_messages_showing from "../model/messages/showing.js";
import type * as model_messages_tables from "../model/messages/tables.js";
import type * as model_messages_telling from "../model/messages/telling.js";
import type * as model_messages_threads from "../model/messages/threads.js";
import type * as model_messages_unreadThreads from "../model/messages/unreadThreads.js";
import type * as model_messages_uploads from "../model/messages/uploads.js";
import type * as model_messages_words from "../model/messages/words.js";
import type * as model_pairs_codeWords from "../model/pairs/codeWords.js";
import type * as model_pairs_seats from "../model/pairs/seats.js";
import type * as model_pairs_tables from "../model/pairs/tables.js";
import type * as model_pairs_words from "../model/pairs/words.js";
import type * as model_people_people from "../model/people/people.js";
import type * as model_people_signIns from "../model/people/signIns.js";
import type * as model_people_tables from "../model/people/tables.js";
import type * as model_previews_links from "../model/previews/links.js";
import type * as model_previews_pageWords from "../model/previews/pageWords.js";
import type * as model_previews_previews from "../model/previews/previews.js";
import type * as model_previews_publicFetch from "../model/previews/publicFetch.js";
import type * as model_previews_reading from "../model/previews/reading.js";
import type * as model_secrets from "../model/secrets.js";
import type * as model_teams_tables from "../model/teams/tables.js";
import type * as model_teams_teams from "../model/teams/teams.js";
import type * as people from "../people.js";
import type * as registry from "../registry.js";
import type * as teams from "../teams.js";

/**
 * A utility for referencing Convex functions in your app's API.
 *
 * Usage:
 * ```js
 * const myFunctionReference = api.myModule.myFunction;
 * ```
 */
declare const fullApi: ApiFromModules<{
  activity: typeof activity;
  agents: typeof agents;
  channels: typeof channels;
  cliSignIn: typeof cliSignIn;
  crons: typeof crons;
  http: typeof http;
  invites: typeof invites;
  keyCalls: typeof keyCalls;
  "lib/accessWords": typeof lib_accessWords;
  "lib/attachmentRules": typeof lib_attachmentRules;
  "lib/characters": typeof lib_characters;
  "lib/durations": typeof lib_durations;
  "lib/emailAddresses": typeof lib_emailAddresses;
  "lib/harnesses": typeof lib_harnesses;
  "lib/machineRules": typeof lib_machineRules;
  "lib/mentionTokens": typeof lib_mentionTokens;
  "lib/mentionables": typeof lib_mentionables;
  "lib/mentions": typeof lib_mentions;
  "lib/pairCodes": typeof lib_pairCodes;
  "lib/permissionModes": typeof lib_permissionModes;
  "lib/plainWords": typeof lib_plainWords;
  "lib/repos": typeof lib_repos;
  "lib/scopes": typeof lib_scopes;
  "lib/span": typeof lib_span;
  linkPreviews: typeof linkPreviews;
  live: typeof live;
  mail: typeof mail;
  members: typeof members;
  messageJobs: typeof messageJobs;
  messages: typeof messages;
  "model/activity/activity": typeof model_activity_activity;
  "model/activity/tables": typeof model_activity_tables;
  "model/agents/agents": typeof model_agents_agents;
  "model/agents/deliveries": typeof model_agents_deliveries;
  "model/agents/keys": typeof model_agents_keys;
  "model/agents/tables": typeof model_agents_tables;
  "model/base64url": typeof model_base64url;
  "model/call/argumentWords": typeof model_call_argumentWords;
  "model/call/arguments": typeof model_call_arguments;
  "model/call/catalogue": typeof model_call_catalogue;
  "model/call/credentials": typeof model_call_credentials;
  "model/call/index": typeof model_call_index;
  "model/call/inputSchema": typeof model_call_inputSchema;
  "model/call/realms": typeof model_call_realms;
  "model/call/refuse": typeof model_call_refuse;
  "model/call/roomFunction": typeof model_call_roomFunction;
  "model/call/wrappers": typeof model_call_wrappers;
  "model/channels/access": typeof model_channels_access;
  "model/channels/callQuality": typeof model_channels_callQuality;
  "model/channels/direct": typeof model_channels_direct;
  "model/channels/directRuns": typeof model_channels_directRuns;
  "model/channels/heads": typeof model_channels_heads;
  "model/channels/listing": typeof model_channels_listing;
  "model/channels/making": typeof model_channels_making;
  "model/channels/membership": typeof model_channels_membership;
  "model/channels/names": typeof model_channels_names;
  "model/channels/places": typeof model_channels_places;
  "model/channels/readStates": typeof model_channels_readStates;
  "model/channels/tables": typeof model_channels_tables;
  "model/channels/typing": typeof model_channels_typing;
  "model/channels/unread": typeof model_channels_unread;
  "model/http/answers": typeof model_http_answers;
  "model/http/appLinkPages": typeof model_http_appLinkPages;
  "model/http/callRoutes": typeof model_http_callRoutes;
  "model/http/fileLinks": typeof model_http_fileLinks;
  "model/http/fileRoute": typeof model_http_fileRoute;
  "model/http/signInRoutes": typeof model_http_signInRoutes;
  "model/http/site": typeof model_http_site;
  "model/http/tables": typeof model_http_tables;
  "model/invites/accepting": typeof model_invites_accepting;
  "model/invites/issuing": typeof model_invites_issuing;
  "model/invites/mailing": typeof model_invites_mailing;
  "model/invites/rules": typeof model_invites_rules;
  "model/invites/tables": typeof model_invites_tables;
  "model/joined/tables": typeof model_joined_tables;
  "model/members/joining": typeof model_members_joining;
  "model/members/leaving": typeof model_members_leaving;
  "model/members/members": typeof model_members_members;
  "model/members/presence": typeof model_members_presence;
  "model/members/reader": typeof model_members_reader;
  "model/members/roles": typeof model_members_roles;
  "model/members/tables": typeof model_members_tables;
  "model/messages/access": typeof model_messages_access;
  "model/messages/alerts": typeof model_messages_alerts;
  "model/messages/attachments": typeof model_messages_attachments;
  "model/messages/content": typeof model_messages_content;
  "model/messages/deleting": typeof model_messages_deleting;
  "model/messages/editing": typeof model_messages_editing;
  "model/messages/handing": typeof model_messages_handing;
  "model/messages/html": typeof model_messages_html;
  "model/messages/listing": typeof model_messages_listing;
  "model/messages/mentions": typeof model_messages_mentions;
  "model/messages/namedWork": typeof model_messages_namedWork;
  "model/messages/paging": typeof model_messages_paging;
  "model/messages/pins": typeof model_messages_pins;
  "model/messages/postKeys": typeof model_messages_postKeys;
  "model/messages/posting": typeof model_messages_posting;
  "model/messages/reactions": typeof model_messages_reactions;
  "model/messages/saying": typeof model_messages_saying;
  "model/messages/search": typeof model_messages_search;
  "model/messages/showing": typeof model_messages_showing;
  "model/messages/tables": typeof model_messages_tables;
  "model/messages/telling": typeof model_messages_telling;
  "model/messages/threads": typeof model_messages_threads;
  "model/messages/unreadThreads": typeof model_messages_unreadThreads;
  "model/messages/uploads": typeof model_messages_uploads;
  "model/messages/words": typeof model_messages_words;
  "model/pairs/codeWords": typeof model_pairs_codeWords;
  "model/pairs/seats": typeof model_pairs_seats;
  "model/pairs/tables": typeof model_pairs_tables;
  "model/pairs/words": typeof model_pairs_words;
  "model/people/people": typeof model_people_people;
  "model/people/signIns": typeof model_people_signIns;
  "model/people/tables": typeof model_people_tables;
  "model/previews/links": typeof model_previews_links;
  "model/previews/pageWords": typeof model_previews_pageWords;
  "model/previews/previews": typeof model_previews_previews;
  "model/previews/publicFetch": typeof model_previews_publicFetch;
  "model/previews/reading": typeof model_previews_reading;
  "model/secrets": typeof model_secrets;
  "model/teams/tables": typeof model_teams_tables;
  "model/teams/teams": typeof model_teams_teams;
  people: typeof people;
  registry: typeof registry;
  teams: typeof teams;
}>;
export declare const api: FilterApi<
  typeof fullApi,
  FunctionReference<any, "public">
>;
export declare const internal: FilterApi<
  typeof fullApi,
  FunctionReference<any, "internal">
>;
