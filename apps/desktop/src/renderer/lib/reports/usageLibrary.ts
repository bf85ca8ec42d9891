// The recorder comes with the app: the library loads no code from the service.
import 'posthog-js/dist/posthog-recorder'
import posthog, { type PostHogConfig } from 'posthog-js/no-external'
import { pageAddress, scrubEvent } from '../../../shared/analyticsSpec'
import { POSTHOG_ASSETS_HOST, POSTHOG_HOST, POSTHOG_KEY } from '../../../shared/buildSettings'
import type { UsageLibrary } from './analyticsClient'
import { maskAttribute, maskText, NO_CAPTURE, REPLAY_BLOCK } from './recordingMasks'

/**
 * Starts the library and wraps it in the few calls that the app uses. `isOn` is kept and asked
 * again for each event and retry, so a change of the setting counts without a new start.
 */
export function startLibrary(anonymousId: string | undefined, isOn: () => boolean): UsageLibrary {
  posthog.init(POSTHOG_KEY, posthogConfig(anonymousId, isOn))
  // It still has the team of whoever was here before.
  if (anonymousId) posthog.unregister('team_id')
  // Has to follow `init`, which makes the queue that is guarded here.
  const dropRetries = guardRetries(isOn)
  // The opt-out of an earlier `stopSending` is stored and outlasts a reload. Without this, the
  // library would stay silent.
  if (posthog.has_opted_out_capturing()) posthog.opt_in_capturing()

  return {
    // A beacon is still delivered when the page goes away, where a plain request could be cut off.
    capture: (name, properties, { beforeReload }) =>
      posthog.capture(name, properties, beforeReload ? { transport: 'sendBeacon' } : undefined),
    // `register` stores the team and adds it to later events, which is why a start with an
    // anonymous id takes it off again.
    identify({ memberId, teamId }) {
      posthog.identify(memberId)
      posthog.register({ team_id: teamId })
    },
    reset: (distinctID) => posthog.reset({ resetDeviceID: true, bootstrap: { distinctID } }),
    // `isOn` must already answer false by now. Emptying the queue drops the retries that wait, but
    // a request still under way may fail later, and then only the guard keeps it from being queued
    // anew.
    stopSending() {
      posthog.stopSessionRecording()
      posthog.opt_out_capturing()
      dropRetries()
    },
    resumeSending() {
      posthog.opt_in_capturing()
      try {
        posthog.startSessionRecording()
      } catch {
        // Events go on without a recording.
      }
    },
  }
}

function posthogConfig(anonymousId: string | undefined, isOn: () => boolean): Partial<PostHogConfig> {
  return {
    api_host: POSTHOG_HOST,
    asset_host: POSTHOG_ASSETS_HOST,
    defaults: '2026-08-30',
    ...(anonymousId && { bootstrap: { distinctID: anonymousId } }),
    person_profiles: 'identified_only',
    persistence: 'localStorage',
    opt_out_capturing_by_default: !isOn(),
    // The window in an installed Chromium would be taken for a robot, and its address for a developer's.
    opt_out_useragent_filter: true,
    internal_or_test_user_hostname: null,

    autocapture: false,
    capture_pageview: false,
    capture_pageleave: false,
    capture_dead_clicks: false,
    rageclick: false,
    capture_heatmaps: false,
    capture_exceptions: false,
    capture_performance: false,
    capture_webmcp: false,
    disable_scroll_properties: true,
    mask_all_text: true,
    mask_all_element_attributes: true,
    save_referrer: false,
    save_campaign_params: false,

    disable_surveys: true,
    disable_product_tours: true,
    disable_conversations: true,
    disable_web_experiments: true,
    advanced_disable_feature_flags: true,
    disable_external_dependency_loading: true,
    enable_recording_console_log: false,
    logs: { captureConsoleLogs: false },
    request_batching: false,

    session_recording: {
      maskAllInputs: true,
      maskTextSelector: '*',
      maskTextFn: maskText,
      maskAttributeFn: maskAttribute,
      blockClass: NO_CAPTURE,
      blockSelector: REPLAY_BLOCK,
      captureCanvas: { recordCanvas: false },
      recordCrossOriginIframes: false,
      recordHeaders: false,
      recordBody: false,
      captureJsonLd: false,
      collectFonts: false,
      maskCapturedNetworkRequestFn: (request) => ({ ...request, name: pageAddress(request.name) }),
    },
    // Null drops the event. `isOn` is asked here at each event, while
    // `opt_out_capturing_by_default` above takes its answer once, at the start.
    before_send: (event) => (event && isOn() ? scrubEvent(event) : null),
  }
}

/** The library sends a failed request again without asking `before_send`. Returns the function that forgets them. */
function guardRetries(isOn: () => boolean): () => void {
  const queue = posthog._retryQueue
  if (!queue) return () => {}
  // Both ways to a retry are wrapped: the sending and the queueing. While sharing is off, the
  // wrapper returns false and leaves the library's method uncalled.
  for (const name of ['retriableRequest', '_enqueue']) {
    const unguarded = Reflect.get(queue, name)
    if (typeof unguarded === 'function') {
      // `apply` keeps `queue` as `this`, which the method would lose when called on its own.
      Reflect.set(queue, name, (...args: unknown[]) => isOn() && unguarded.apply(queue, args))
    }
  }
  return () => Reflect.set(queue, '_queue', [])
}
