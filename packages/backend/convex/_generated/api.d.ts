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
import type * as lib_attachmentRules from "../lib/attachmentRules.js";
import type * as lib_mentionTokens from "../lib/mentionTokens.js";
import type * as lib_mentionables from "../lib/mentionables.js";
import type * as lib_mentions from "../lib/mentions.js";
import type * as lib_pairCodes from "../lib/pairCodes.js";
import type * as lib_plainWords from "../lib/plainWords.js";

/**
 * A utility for referencing Convex functions in your app's API.
 *
 * Usage:
 * ```js
 * const myFunctionReference = api.myModule.myFunction;
 * ```
 */
declare const fullApi: ApiFromModules<{
  "lib/attachmentRules": typeof lib_attachmentRules;
  "lib/mentionTokens": typeof lib_mentionTokens;
  "lib/mentionables": typeof lib_mentionables;
  "lib/mentions": typeof lib_mentions;
  "lib/pairCodes": typeof lib_pairCodes;
  "lib/plainWords": typeof lib_plainWords;
}>;
export declare const api: FilterApi<
  typeof fullApi,
  FunctionReference<any, "public">
>;
export declare const internal: FilterApi<
  typeof fullApi,
  FunctionReference<any, "internal">
>;
