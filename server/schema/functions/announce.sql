-- Arguments: columns that nobody listens for, such as search indexes. Each line is put together as text, because merging
-- JSON objects would copy every row three times.
create or replace function notices.announce() returns trigger
language plpgsql as $$
declare
  lines text;
  head text := format('{"schema": %s, "table": %s, "type": %s, "record": ',
    to_json(tg_table_schema::text), to_json(tg_table_name::text), to_json(tg_op));
  unheard text[] := coalesce(tg_argv::text[], '{}');
  longest constant int := 1000000;
begin
  if tg_op = 'INSERT' then
    select string_agg(head || case when pg_column_size(whole) > longest then notices.shorten(whole, false)
        else whole::text end || ', "old": null}', E'\n') into lines
      from (select to_jsonb(n) - unheard as whole from new_rows n offset 0) later;
  elsif tg_op = 'DELETE' then
    select string_agg(head || 'null, "old": ' || case when pg_column_size(whole) > longest
        then notices.shorten(whole, true) else whole::text end || '}', E'\n') into lines
      from (select to_jsonb(o) - unheard as whole from old_rows o offset 0) earlier;
  else
    -- Both lists hold the changed rows in the same order.
    select string_agg(head || later || ', "old": ' || earlier || '}', E'\n') into lines
      from unnest(
        array(select case when pg_column_size(whole) > longest then notices.shorten(whole, false) else whole::text end
          from (select to_jsonb(n) - unheard as whole from new_rows n offset 0) given),
        array(select case when pg_column_size(whole) > longest then notices.shorten(whole, true) else whole::text end
          from (select to_jsonb(o) - unheard as whole from old_rows o offset 0) given)) as pair (later, earlier);
  end if;
  if lines is not null then
    perform notices.append(lines);
  end if;
  return null;
end
$$;
