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
import type * as lib_accessWords from "../lib/accessWords.js";
import type * as lib_attachmentRules from "../lib/attachmentRules.js";
import type * as lib_harnesses from "../lib/harnesses.js";
import type * as lib_machineRules from "../lib/machineRules.js";
import type * as lib_mentionTokens from "../lib/mentionTokens.js";
import type * as lib_mentionables from "../lib/mentionables.js";
import type * as lib_mentions from "../lib/mentions.js";
import type * as lib_pairCodes from "../lib/pairCodes.js";
import type * as lib_permissionModes from "../lib/permissionModes.js";
import type * as lib_plainWords from "../lib/plainWords.js";
import type * as lib_repos from "../lib/repos.js";
import type * as lib_span from "../lib/span.js";

/**
 * A utility for referencing Convex functions in your app's API.
 *
 * Usage:
 * ```js
 * const myFunctionReference = api.myModule.myFunction;
 * ```
 */
declare const fullApi: ApiFromModules<{
  "lib/accessWords": typeof lib_accessWords;
  "lib/attachmentRules": typeof lib_attachmentRules;
  "lib/harnesses": typeof lib_harnesses;
  "lib/machineRules": typeof lib_machineRules;
  "lib/mentionTokens": typeof lib_mentionTokens;
  "lib/mentionables": typeof lib_mentionables;
  "lib/mentions": typeof lib_mentions;
  "lib/pairCodes": typeof lib_pairCodes;
  "lib/permissionModes": typeof lib_permissionModes;
  "lib/plainWords": typeof lib_plainWords;
  "lib/repos": typeof lib_repos;
  "lib/span": typeof lib_span;
}>;
export declare const api: FilterApi<
  typeof fullApi,
  FunctionReference<any, "public">
>;
export declare const internal: FilterApi<
  typeof fullApi,
  FunctionReference<any, "internal">
>;
