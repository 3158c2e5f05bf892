-- A function keeps the plan of its first call, which usually changes one row. Pairing the old and the new rows with a
-- join planned for one row took time with the square of their number.
create or replace function notices.announce() returns trigger
  language plpgsql
  as $$
declare
  lines text;
  head jsonb := jsonb_build_object('schema', tg_table_schema, 'table', tg_table_name, 'type', tg_op);
  unheard text[] := coalesce(tg_argv::text[], '{}');
begin
  if tg_op = 'INSERT' then
    select string_agg((head || jsonb_build_object('record', to_jsonb(n) - unheard, 'old', null))::text, E'\n')
      into lines from new_rows n;
  elsif tg_op = 'DELETE' then
    select string_agg((head || jsonb_build_object('record', null, 'old', to_jsonb(o) - unheard))::text, E'\n')
      into lines from old_rows o;
  else
    -- Both lists hold the changed rows in the same order.
    select string_agg((head || jsonb_build_object('record', later, 'old', earlier))::text, E'\n')
      into lines
      from unnest(array(select to_jsonb(n) - unheard from new_rows n), array(select to_jsonb(o) - unheard from old_rows o))
        as pair (later, earlier);
  end if;
  if lines is not null then
    perform notices.append(lines);
  end if;
  return null;
end
$$;

alter function automations.queue_runs set enable_nestloop = off;
