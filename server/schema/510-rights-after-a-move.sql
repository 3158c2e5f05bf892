-- Where a dump had been restored under another owner's name, what was made after that lacked the usual rights, so that no
-- column could be added.
grant select, insert, update, delete on talvo_mindra.reminder_occurrences, talvo_mindra.push_keys,
  talvo_mindra.latency_snapshots, talvo_mindra.deleted_properties to authenticated, service_role;
revoke execute on all functions in schema talvo_mindra from public;
grant execute on all functions in schema talvo_mindra to authenticated, service_role;
revoke execute on function talvo_mindra.values_by_id from authenticated, service_role;
