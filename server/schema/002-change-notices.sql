-- Followed tables announce their committed row changes. The rows wait in settings of the transaction, which vanish
-- with it: nothing is written to disk, a rollback announces nothing, and large rows pass as well as small ones.
create schema notices;
grant usage on schema notices to anon, authenticated, service_role;

-- One JSON text a line, in pieces, because a setting is copied each time that it grows.
create function notices.append(lines text) returns void
  language plpgsql
  as $$
declare
  piece int := coalesce(nullif(current_setting('notices.piece', true), ''), '0')::int;
  held text := coalesce(current_setting('notices.piece_' || piece, true), '');
begin
  if octet_length(held) > 65536 then
    piece := piece + 1;
    held := '';
    perform set_config('notices.piece', piece::text, true);
  end if;
  perform set_config('notices.piece_' || piece, held || lines || E'\n', true);
end
$$;

-- What the current transaction has changed so far; null when nothing.
create function notices.pending() returns text
  language sql volatile
  as $$
  select string_agg(current_setting('notices.piece_' || piece, true), '' order by piece)
  from generate_series(0, coalesce(nullif(current_setting('notices.piece', true), ''), '0')::int) piece
$$;

-- Arguments: columns that nobody listens for, such as search indexes.
create function notices.announce() returns trigger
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
    select string_agg((head || jsonb_build_object('record', n.record, 'old', o.record))::text, E'\n' order by place)
      into lines
      from (select row_number() over () as place, to_jsonb(r) - unheard as record from new_rows r) n
      join (select row_number() over () as place, to_jsonb(r) - unheard as record from old_rows r) o using (place);
  end if;
  if lines is not null then
    perform notices.append(lines);
  end if;
  return null;
end
$$;

-- Makes a table announce its changes: select notices.follow('talvo_mindra.blocks', 'search_vector').
create function notices.follow(followed regclass, variadic unheard text[] default '{}') returns void
  language plpgsql
  as $$
declare
  arguments text := (select coalesce(string_agg(quote_literal(name), ', '), '') from unnest(unheard) name);
begin
  execute format('create trigger announce_insert after insert on %s referencing new table as new_rows
    for each statement execute function notices.announce(%s)', followed, arguments);
  execute format('create trigger announce_update after update on %s referencing old table as old_rows new table as new_rows
    for each statement execute function notices.announce(%s)', followed, arguments);
  execute format('create trigger announce_delete after delete on %s referencing old table as old_rows
    for each statement execute function notices.announce(%s)', followed, arguments);
  -- A hosted backend reads the changes from its log instead.
  if exists (select from pg_publication where pubname = 'supabase_realtime') then
    execute format('alter table %s replica identity full', followed);
    execute format('alter publication supabase_realtime add table %s', followed);
  end if;
end
$$;
