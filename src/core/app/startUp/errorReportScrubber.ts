/*
 * Reduces an error or trace report to places in the code before it is sent; the reporting setup
 * hands it over for both kinds. The event is changed in place and returned. Exceptions and their
 * frames are built anew from the few fields that pass a check, so an unknown field stays out,
 * while the fields of the event itself are removed by name.
 */
import type { ErrorEvent, Event, StackFrame } from '@sentry/browser';
import { deployment } from '../../deployment';

const SCRIPT_FILE = /^[\w.-]+\.(?:[cm]?[jt]sx?)$/;
const TYPE_NAME = /^[A-Za-z_$][\w$]{0,80}$/;
const FUNCTION_NAME = /^[A-Za-z_$.:<>][\w$.:<>]{0,120}$/;
const DEBUG_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;
const SPAN_DATA = ['http.request.method', 'http.response.status_code'];

const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value);
const isPosition = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** Keeps only a stack frame's position in the built files, and nothing about the machine or the page. */
function scrubFrame({ filename, function: name, lineno, colno, ...frame }: StackFrame): StackFrame {
  // Query and fragment go first: "/assets/index-a1.js?v=1" ends up as "index-a1.js". Without a
  // slash, lastIndexOf gives -1 and the whole path is the file.
  const path = filename?.split(/[?#]/, 1)[0] ?? '';
  const file = path.slice(path.lastIndexOf('/') + 1);
  // A script counts as built if it is a bare name or lies directly in one of these folders; a
  // source path in a home folder loses even its file name.
  const isBuilt = SCRIPT_FILE.test(file) && (path === file || /\/(assets|static\/js)\/[^/]+$/.test(path));
  const url = isBuilt && filename && URL.canParse(filename) ? new URL(filename) : null;
  // The full address is kept only for the deployment's own assets.
  const isOwn = url?.origin === deployment.webOrigin && url.pathname === `/assets/${file}`;
  return {
    ...(isBuilt && { filename: file }),
    ...(isOwn && { abs_path: url.origin + url.pathname }),
    ...(matches(name, FUNCTION_NAME) && { function: name }),
    ...(isPosition(lineno) && { lineno }),
    ...(isPosition(colno) && { colno }),
    ...(matches(frame.debug_id, DEBUG_ID) && { debug_id: frame.debug_id }),
  };
}

/** Takes everything out of a report that could tell who was working on what; changes the event itself. */
export function ErrorReportScrubber<Report extends Event | ErrorEvent>(event: Report): Report {
  if (event.request) event.request = { method: event.request.method };
  for (const key of ['user', 'contexts', 'extra', 'tags', 'fingerprint', 'message', 'logentry'] as const) {
    delete event[key];
  }
  if (event.transaction) event.transaction = '/:route';
  if (event.exception) {
    // The message of an exception is not taken over, as it can quote content. A type like "Failed:
    // secret" is no identifier and goes too.
    event.exception = {
      values: (event.exception.values ?? []).map(({ type, stacktrace }) => ({
        ...(matches(type, TYPE_NAME) && { type }),
        ...(Array.isArray(stacktrace?.frames) && { stacktrace: { frames: stacktrace.frames.map(scrubFrame) } }),
      })),
    };
  }
  event.breadcrumbs = [];
  for (const span of event.spans ?? []) {
    delete span.description;
    // Only the request method and the status code remain.
    if (span.data) span.data = Object.fromEntries(Object.entries(span.data).filter(([key]) => SPAN_DATA.includes(key)));
  }
  return event;
}
